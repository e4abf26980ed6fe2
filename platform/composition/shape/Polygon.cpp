#include "platform/composition/DrawingPatch.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/Placement.h"
#include "platform/composition/shape/Paint.h"

namespace vela {
namespace {

class Polygon : public DrawingPatch {
public:
    Input<Structure> points{this, "points", {}, {.help = "[[x, y], …] from the middle of the frame, y upwards"}};
    Input<bool> closed{this, "closed", true, {.help = "Off: a line without a fill"}};
    Paint paint{this};
    Look look{this};

    bool execute(const Execution&) override {
        if (!points.changed() && !closed.changed()) return true;
        path_ = {};
        for (const QVariant& entry : points().list()) {
            const Structure point = portValue<Structure>(entry).value_or(Structure());
            const QPointF place(portValue<double>(point.at(0)).value_or(0),
                                -portValue<double>(point.at(1)).value_or(0));
            if (path_.elementCount())
                path_.lineTo(place);
            else
                path_.moveTo(place);
        }
        if (closed && path_.elementCount()) path_.closeSubpath();
        return true;
    }

    void draw(Canvas& canvas) const override {
        if (path_.isEmpty() || look.opacity <= 0) return;
        if (closed) canvas.fill(path_, paint.brush(path_.boundingRect()), look.style());
        if (paint.borderWidth > 0) canvas.stroke(path_, paint.pen(), look.style());
    }

private:
    QPainterPath path_;
};

const bool registered = PatchRegistry::add<Polygon>(
    {"Polygon", "Shape", "Draws a shape or a line through given points.",
     R"("arrow": {"class": "Polygon", "points": [[-50, 50], [50, 0], [-50, -50]], "color": "#ffcc00"})"});

} // namespace
} // namespace vela
