/*
 * Passes Qt's drag events to a delegate and shows with a highlight whether it would take what is
 * dragged. The delegate is held weakly and locked for each event, so a view without one refuses
 * drags. Entering and moving set the highlight anew, while leaving and dropping clear it.
 */
#include "controls/views/HYDragTargetView.h"

#include <QDragEnterEvent>
#include <QPainter>

namespace vela {

HYDragTargetView::HYDragTargetView(QWidget* parent) : HYControlClickableView(parent) {
    setAcceptDrops(true);
}

void HYDragTargetView::setHighlighted(bool highlighted) {
    isHighlighted_ = highlighted;
    update();
}

void HYDragTargetView::dragEnterEvent(QDragEnterEvent* event) {
    auto delegate = delegate_.lock();
    const DragOperation operation = delegate ? delegate->draggingEntered(*this, dragInfo(*event)) : DragNone;
    setHighlighted(operation != DragNone);
    answerDrag(*event, operation);
    event->accept(); // else moves within the view would not be asked about
}

void HYDragTargetView::dragMoveEvent(QDragMoveEvent* event) {
    auto delegate = delegate_.lock();
    const DragOperation operation = delegate ? delegate->validateDrag(*this, dragInfo(*event)) : DragNone;
    setHighlighted(operation != DragNone);
    // A refusal holds for this position only; the next move asks again.
    answerDrag(*event, operation);
}

void HYDragTargetView::dragLeaveEvent(QDragLeaveEvent*) {
    setHighlighted(false);
    if (auto delegate = delegate_.lock()) delegate->didCancelDrag(*this);
}

void HYDragTargetView::dropEvent(QDropEvent* event) {
    auto delegate = delegate_.lock();
    // Cleared first, so it is gone whatever performDrag does. Qt sends no leave event after a
    // drop, so didCancelDrag isn't called then.
    setHighlighted(false);
    event->setAccepted(delegate && delegate->performDrag(*this, dragInfo(*event)));
}

void HYDragTargetView::paintEvent(QPaintEvent*) {
    if (!isHighlighted_ || !drawsBoundaries_) return;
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
