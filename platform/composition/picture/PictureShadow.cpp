#include "platform/composition/picture/FilterPatch.h"

namespace vela {
namespace {

class PictureShadow : public FilterPatch {
public:
    Input<QColor> color{this, "color", QColor(0, 0, 0, 128)};
    Input<double> x{this, "x", 0}, y{this, "y", -8, {.help = "Upwards"}};
    Input<double> radius{this, "radius", 12, {.minimum = 0, .maximum = 500}};

    FilterRef filter() const override { return filters::dropShadow(color, {pixels(x), -pixels(y)}, pixels(radius)); }
};

const bool registered = PatchRegistry::add<PictureShadow>(
    {"PictureShadow", "Picture", "Lays a shadow under the opaque parts of a picture. The picture grows by it.",
     R"("raised": {"class": "PictureShadow", "image": "=camera", "y": -10})"});

} // namespace
} // namespace vela
