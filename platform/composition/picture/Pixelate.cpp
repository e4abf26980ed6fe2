#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class Pixelate : public FilterPatch {
public:
    Input<double> side{this, "side", 20, {.minimum = 1, .maximum = 500}};

    FilterRef filter() const override { return filters::pixelate(std::max(1, qRound(pixels(side)))); }
};

const bool registered =
    PatchRegistry::add<Pixelate>({"Pixelate", "Picture", "Draws a picture in squares.",
                                  R"("hidden": {"class": "Pixelate", "image": "=camera", "side": 40})"});

} // namespace
} // namespace vela
