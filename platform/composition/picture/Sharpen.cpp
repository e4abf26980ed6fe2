#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Sharpen : public FilterPatch {
public:
    Input<double> amount{this, "amount", 0.5, {.minimum = 0, .maximum = 2}};
    Input<double> radius{this, "radius", 1.5, {.minimum = 0, .maximum = 50}};

    FilterRef filter() const override { return amount > 0 ? filters::sharpen(amount, pixels(radius)) : nullptr; }
};

const bool registered = PatchRegistry::add<Sharpen>(
    {"Sharpen", "Picture", "Sharpens a picture.", R"("crisp": {"class": "Sharpen", "image": "=camera"})"});

} // namespace
} // namespace vela
