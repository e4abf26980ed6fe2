#include "app/window/editors/controls/HYXYControlView.h"

#include "platform/ui/Images.h"

#include <QMouseEvent>
#include <QPainter>
#include <cmath>

namespace vela {

static double beyondDeadZone(double offset) {
    constexpr double deadZone = 3;
    return std::copysign(std::max(std::abs(offset) - deadZone, 0.0), offset);
}

void HYXYControlView::setImage(const QIcon& image) {
    image_ = image;
    update();
}

void HYXYControlView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    drawImage(painter, rect(), image_);
}

QPointF HYXYControlView::placeOf(const QMouseEvent& event) const {
    return {event.position().x(), height() - event.position().y()};
}

void HYXYControlView::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    state_ = State::Pressed;
    mouseDownPoint_ = placeOf(*event);
    xScale_ = width() > 0 ? width() / 2.0 : 100;
    yScale_ = height() > 0 ? height() / 2.0 : 100;
    if (mouseDownBlock) mouseDownBlock(mouseDownPoint_);
}

void HYXYControlView::mouseMoveEvent(QMouseEvent* event) {
    if (state_ == State::Idle) return;
    state_ = State::Dragging;
    const QPointF offset = placeOf(*event) - mouseDownPoint_;
    if (mouseDraggedBlock)
        mouseDraggedBlock({beyondDeadZone(offset.x()) / xScale_, beyondDeadZone(offset.y()) / yScale_});
}

void HYXYControlView::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    const bool isClick = state_ == State::Pressed;
    const QPointF place = placeOf(*event);
    letGo();
    if (isClick && mouseClickedBlock) mouseClickedBlock({place.x() / xScale_ - 1, place.y() / yScale_ - 1});
}

void HYXYControlView::letGo() {
    if (std::exchange(state_, State::Idle) == State::Dragging && mouseUpBlock) mouseUpBlock();
}

} // namespace vela
