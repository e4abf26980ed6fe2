#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"

namespace vela {
namespace {

class CornerPicture : public DrawingPatch {
public:
    Input<Image> image{this, "image"};
    Input<double> topLeftX{this, "topLeftX", -960}, topLeftY{this, "topLeftY", 540};
    Input<double> topRightX{this, "topRightX", 960}, topRightY{this, "topRightY", 540};
    Input<double> bottomRightX{this, "bottomRightX", 960}, bottomRightY{this, "bottomRightY", -540};
    Input<double> bottomLeftX{this, "bottomLeftX", -960}, bottomLeftY{this, "bottomLeftY", -540};
    Look look{this};
    Input<Image> mask{this, "mask", {}, {.help = "Its alpha weighs the picture; stretched over it"}};

    void draw(Canvas& canvas) const override {
        if (!image()) return;
        DrawStyle style = look.style();
        style.mask = mask;
        canvas.drawImage(image,
                         Quad{QPointF(topLeftX, -topLeftY), QPointF(topRightX, -topRightY),
                              QPointF(bottomRightX, -bottomRightY), QPointF(bottomLeftX, -bottomLeftY)},
                         style);
    }
};

const bool registered = PatchRegistry::add<CornerPicture>(
    {"CornerPicture", "Picture", "Draws a picture in perspective, pinned at its four corners.",
     R"("screen": {"class": "CornerPicture", "image": "=camera", "topRightY": 400, "bottomRightY": -400})"});

} // namespace
} // namespace vela
