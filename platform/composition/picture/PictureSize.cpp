#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class PictureSize : public Patch {
public:
    Input<Image> image{this, "image"};
    Output<bool> isThere{this, "isThere"};
    Output<double> width{this, "width", {.help = "In pixels, as is the height"}}, height{this, "height"};
    Output<double> aspect{this, "aspect", {.help = "Width by height; 0 without a picture"}};
    Output<bool> isOpaque{this, "isOpaque", {.help = "Nothing shows through it, as far as is known"}};

    bool execute(const Execution&) override {
        const QSizeF size = image().isInfinite() ? QSizeF(0, 0) : image().size();
        isThere = bool(image());
        width = size.width();
        height = size.height();
        aspect = size.isEmpty() ? 0 : size.width() / size.height();
        isOpaque = isThere() && image().isOpaque();
        return true;
    }
};

const bool registered = PatchRegistry::add<PictureSize>(
    {"PictureSize", "Picture", "Measures a picture.", R"("shape": {"class": "PictureSize", "image": "=camera"})"});

} // namespace
} // namespace vela
