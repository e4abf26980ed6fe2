#pragma once

#include "platform/composition/Patch.h"
#include "platform/graphics/Canvas.h"

namespace vela {

// The ports that say where a box lies, shared by all that is drawn into one.
struct Placement {
    explicit Placement(Patch* patch, double width, double height, const char* sizeHelp = "");

    Input<double> x, y, width, height, anchorX, anchorY, rotation;

    // From a box of that size, whose top left is at (0, 0) and y points down, to the canvas.
    QTransform transform(QSizeF box) const;
    QTransform transform() const { return transform({width, height}); }
};

// The ports that say how a drawing meets what is below it.
struct Look {
    explicit Look(Patch* patch);

    Input<double> opacity;
    Input<int> blend;

    BlendMode blendMode() const { return BlendMode(blend()); }
    DrawStyle style() const { return {.opacity = opacity, .blend = blendMode()}; }
};

// A box whose corners are at most half as large as itself.
QPainterPath roundedBox(const QRectF& box, double radius);

// Changes the canvas for the time of a scope.
class CanvasScope {
public:
    CanvasScope(Canvas& canvas, const QTransform& transform) : canvas_(canvas) {
        canvas.save();
        canvas.concat(transform);
    }
    ~CanvasScope() { canvas_.restore(); }
    CanvasScope(const CanvasScope&) = delete;

private:
    Canvas& canvas_;
};

} // namespace vela
