#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Blur : public FilterPatch {
public:
    Input<double> radius{this, "radius", 10, {.minimum = 0, .maximum = 500}};
    Input<bool> keepSize{this, "keepSize", true, {.help = "Cuts off what reaches beyond the picture"}};

    FilterRef filter() const override { return radius > 0 ? filters::gaussianBlur(pixels(radius)) : nullptr; }
    bool keepsSize() const override { return keepSize; }
};

const bool registered = PatchRegistry::add<Blur>(
    {"Blur", "Picture", "Softens a picture.", R"("soft": {"class": "Blur", "image": "=camera", "radius": 30})"});

} // namespace
} // namespace vela
