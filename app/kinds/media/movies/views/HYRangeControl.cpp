#include "app/kinds/media/movies/views/HYRangeControl.h"

#include <QMouseEvent>
#include <QPainter>
#include <cmath>

namespace vela {

void HYRangeControl::setDuration(double duration) {
    duration_ = duration;
    update();
}

void HYRangeControl::setRange(double lowerValue, double upperValue) {
    lowerValue_ = lowerValue;
    upperValue_ = upperValue;
    update();
}

QRectF HYRangeControl::layoutBounds() const {
    return QRectF(rect()).adjusted(xInset, yInset, -xInset, -yInset);
}

QRectF HYRangeControl::rangeRect() const {
    const QRectF bounds = layoutBounds();
    const auto place = [&](double value) {
        return std::round(2 * (bounds.left() + (duration_ > 0 ? value / duration_ * bounds.width() : 0))) / 2;
    };
    return {QPointF(place(lowerValue_), bounds.top()), QPointF(place(upperValue_), bounds.bottom())};
}

QRectF HYRangeControl::lowerHandleRect() const {
    return {rangeRect().bottomLeft() - QPointF(handleWidth, handleWidth) / 2, QSizeF(handleWidth, handleWidth)};
}

QRectF HYRangeControl::upperHandleRect() const {
    return {rangeRect().topRight() - QPointF(handleWidth, handleWidth) / 2, QSizeF(handleWidth, handleWidth)};
}

void HYRangeControl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    const QRectF bounds = layoutBounds(), range = rangeRect();
    if (!hasMultipleValues) painter.fillRect(range, selectionColor);
    if (!hasMultipleValues && isEnabled()) {
        painter.fillRect(QRectF(bounds.topLeft(), range.bottomLeft()), deselectionColor);
        painter.fillRect(QRectF(range.topRight(), bounds.bottomRight()), deselectionColor);
    }
    drawTickmarks(painter);
    painter.setPen(frameColor);
    painter.drawRect(bounds.adjusted(0.5, 0.5, -0.5, -0.5));
    if (!hasMultipleValues) drawHandles(painter);
}

void HYRangeControl::drawTickmarks(QPainter& painter) const {
    const QRectF bounds = layoutBounds();
    const double step = duration_ > 0 ? bounds.width() / duration_ * tickMarkSeconds : 0;
    painter.save();
    painter.setOpacity(1);
    for (int i = 0; step >= 1 && i * step < bounds.width(); ++i)
        painter.fillRect(QRectF(std::round(bounds.left() + i * step), bounds.top(), 0.5, bounds.height()),
                         tickmarksColor);
    painter.restore();
}

void HYRangeControl::drawHandles(QPainter& painter) const {
    painter.setBrush(handleFillColor);
    painter.setPen(QPen(handleStrokeColor, 1.25));
    if (lowerValue_ >= 0 && lowerValue_ <= duration_) painter.drawEllipse(lowerHandleRect());
    if (upperValue_ >= 0 && upperValue_ <= duration_) painter.drawEllipse(upperHandleRect());
    const QRectF range = rangeRect();
    for (const double x : {range.left(), range.right() - 0.5})
        painter.fillRect(QRectF(x, range.top(), 0.5, range.height()), handleColor);
}

void HYRangeControl::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    operation_ = lowerHandleRect().contains(event->position())   ? Operation::DragLowerHandle
                 : upperHandleRect().contains(event->position()) ? Operation::DragUpperHandle
                                                                 : Operation::None;
    if (operation_ == Operation::None) return event->ignore();
    mouseDownX_ = event->position().x();
    mouseDownValue_ = heldValue();
    if (mouseDownHandler) mouseDownHandler(mouseDownValue_);
}

void HYRangeControl::mouseMoveEvent(QMouseEvent* event) {
    if (operation_ == Operation::None) return event->ignore();
    const double value = mouseDownValue_ + (event->position().x() - mouseDownX_) / layoutBounds().width() * duration_;
    if (operation_ == Operation::DragLowerHandle)
        setRange(std::max(0.0, std::min(value, upperValue_)), upperValue_);
    else
        setRange(lowerValue_, std::max(lowerValue_, std::min(value, duration_)));
    if (mouseDraggedHandler) mouseDraggedHandler(heldValue());
}

void HYRangeControl::mouseReleaseEvent(QMouseEvent* event) {
    if (operation_ == Operation::None || event->button() != Qt::LeftButton) return event->ignore();
    letGo();
}

void HYRangeControl::letGo() {
    if (operation_ != Operation::None && mouseUpHandler) mouseUpHandler(heldValue());
    operation_ = Operation::None;
}

} // namespace vela
