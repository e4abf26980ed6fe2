#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"
#include "platform/composition/shape/Paint.h"

namespace vela {
namespace {

class Rectangle : public DrawingPatch {
public:
    Placement place{this, 200, 100};
    Input<double> radius{this, "radius", 0, {.help = "Of the corners", .minimum = 0}};
    Paint paint{this};
    Look look{this};

    void draw(Canvas& canvas) const override {
        const QRectF box(0, 0, place.width, place.height);
        if (box.isEmpty() || look.opacity <= 0) return;
        const CanvasScope scope(canvas, place.transform());
        const double border = std::min(paint.borderWidth(), std::min(box.width(), box.height()) / 2);
        if (radius <= 0)
            canvas.fill(box, paint.brush(box), look.style());
        else
            canvas.fill(roundedBox(box, radius), paint.brush(box), look.style());
        if (border <= 0) return;
        const double inset = border / 2;
        canvas.stroke(roundedBox(box.adjusted(inset, inset, -inset, -inset), radius - inset), paint.pen(),
                      look.style());
    }
};

const bool registered = PatchRegistry::add<Rectangle>(
    {"Rectangle", "Shape", "Draws a rectangle with plain or round corners.",
     R"("back": {"class": "Rectangle", "width": 800, "height": 160, "radius": 12, "color": "#102040", "gradient": "Linear", "color2": "#305090"})"});

} // namespace
} // namespace vela
