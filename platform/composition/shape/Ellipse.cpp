#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"
#include "platform/composition/shape/Paint.h"

namespace vela {
namespace {

class Ellipse : public DrawingPatch {
public:
    Placement place{this, 100, 100};
    Input<double> start{this, "start", 90, {.help = "Where a sector begins, in degrees; 90 is the top"}};
    Input<double> sweep{
        this, "sweep", 360, {.help = "How far it goes, anticlockwise", .minimum = -360, .maximum = 360}};
    Paint paint{this};
    Look look{this};

    void draw(Canvas& canvas) const override {
        const QRectF box(0, 0, place.width, place.height);
        if (box.isEmpty() || look.opacity <= 0 || sweep == 0) return;
        const CanvasScope scope(canvas, place.transform());
        const double inset = std::min(paint.borderWidth(), std::min(box.width(), box.height()) / 2) / 2;
        canvas.fill(path(box, true), paint.brush(box), look.style());
        if (inset > 0)
            canvas.stroke(path(box.adjusted(inset, inset, -inset, -inset), false), paint.pen(), look.style());
    }

private:
    QPainterPath path(const QRectF& box, bool isSector) const {
        QPainterPath path;
        if (std::abs(sweep) >= 360) {
            path.addEllipse(box);
            return path;
        }
        if (isSector)
            path.moveTo(box.center());
        else
            path.arcMoveTo(box, start);
        path.arcTo(box, start, sweep);
        if (isSector) path.closeSubpath();
        return path;
    }
};

const bool registered = PatchRegistry::add<Ellipse>(
    {"Ellipse", "Shape", "Draws an ellipse, a sector of it or, without a fill, an arc.",
     R"("clock": {"class": "Ellipse", "width": 80, "height": 80, "sweep": "=-360 * level", "color": "#ffffff"})"});

} // namespace
} // namespace vela
