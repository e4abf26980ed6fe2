#include "app/base/uikit/controls/views/HYDragTargetView.h"

#include <QDragEnterEvent>
#include <QPainter>

namespace vela {

HYDragTargetView::HYDragTargetView(QWidget* parent) : HYControlClickableView(parent) {
    setAcceptDrops(true);
}

void HYDragTargetView::setOperation(DragOperation operation) {
    operation_ = operation;
    update();
}

void HYDragTargetView::dragEnterEvent(QDragEnterEvent* event) {
    auto delegate = delegate_.lock();
    setOperation(delegate ? delegate->draggingEntered(*this, dragInfo(*event)) : DragNone);
    answerDrag(*event, operation_);
    event->accept(); // else moves within the view would not be asked about
}

void HYDragTargetView::dragMoveEvent(QDragMoveEvent* event) {
    auto delegate = delegate_.lock();
    setOperation(delegate ? delegate->validateDrag(*this, dragInfo(*event)) : DragNone);
    answerDrag(*event, operation_);
}

void HYDragTargetView::dragLeaveEvent(QDragLeaveEvent*) {
    setOperation(DragNone);
    if (auto delegate = delegate_.lock()) delegate->didCancelDrag(*this);
}

void HYDragTargetView::dropEvent(QDropEvent* event) {
    auto delegate = delegate_.lock();
    const DragOperation operation = operation_;
    setOperation(DragNone);
    const QPointer<HYDragTargetView> self = this; // the drop may end it
    const bool isDone = delegate && operation != DragNone && delegate->performDrag(*this, dragInfo(*event));
    answerDrag(*event, isDone ? operation : DragNone);
    if (delegate && self) delegate->didCancelDrag(*this);
}

void HYDragTargetView::paintEvent(QPaintEvent*) {
    if (!isHighlightedAsDropTarget() || !drawsBoundaries_) return;
    const QColor color = palette().color(QPalette::Highlight);
    QColor fill = color;
    fill.setAlphaF(0.3f);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(color);
    painter.setBrush(fill);
    painter.drawRoundedRect(QRectF(rect()).adjusted(1.5, 1.5, -1.5, -1.5), 3, 3);
}

} // namespace vela
