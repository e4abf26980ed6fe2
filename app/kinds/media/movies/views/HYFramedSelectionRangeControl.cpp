#include "app/kinds/media/movies/views/HYFramedSelectionRangeControl.h"

#include <QPainter>
#include <QPainterPath>

namespace vela {

HYFramedSelectionRangeControl::HYFramedSelectionRangeControl(QWidget* parent) : HYRangeControl(parent) {
    handleWidth = xInset = 20;
    yInset = 0;
}

QRectF HYFramedSelectionRangeControl::lowerHandleRect() const {
    const QRectF range = rangeRect();
    return {range.left() - handleWidth, range.top(), handleWidth, range.height()};
}

QRectF HYFramedSelectionRangeControl::upperHandleRect() const {
    const QRectF range = rangeRect();
    return {range.right(), range.top(), handleWidth, range.height()};
}

void HYFramedSelectionRangeControl::drawHandles(QPainter& painter) const {
    QPainterPath ring;
    ring.addRoundedRect(rangeRect().adjusted(-handleWidth, 0, handleWidth, 0), 7, 7);
    ring.addRoundedRect(rangeRect().adjusted(0, 3, 0, -3), 2, 2);
    painter.setBrush(handleFillColor);
    painter.setPen(QPen(handleStrokeColor, 0.5));
    painter.drawPath(ring);

    painter.setPen(handleStrokeColor);
    for (const QRectF& handle : {lowerHandleRect(), upperHandleRect()}) {
        const double dx = handle.width() * 0.4, dy = handle.height() * 0.4;
        const QRectF groove = handle.adjusted(dx, dy, -dx, -dy);
        painter.drawLine(groove.topLeft(), groove.bottomLeft());
        painter.drawLine(groove.topRight(), groove.bottomRight());
    }
}

} // namespace vela
