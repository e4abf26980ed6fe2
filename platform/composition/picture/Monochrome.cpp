#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Monochrome : public FilterPatch {
public:
    Input<QColor> color{this, "color", Qt::white};
    Input<double> amount{this, "amount", 1, {.minimum = 0, .maximum = 1}};

    FilterRef filter() const override { return filters::mono(color, amount); }
};

const bool registered =
    PatchRegistry::add<Monochrome>({"Monochrome", "Picture", "Turns a picture grey, or into shades of a colour.",
                                    R"("old": {"class": "Monochrome", "image": "=camera", "color": "#c0a080"})"});

} // namespace
} // namespace vela
