#include "app/base/uikit/controls/views/HYControlClickableView.h"

#include "platform/ui/Images.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QMouseEvent>
#include <QPainter>

namespace vela {

bool isControlClick(const QMouseEvent& event) {
    return event.button() == Qt::LeftButton && event.modifiers() & Qt::ControlModifier;
}

void sendRightClick(QWidget* view, const QMouseEvent& press) {
    const auto modifiers = press.modifiers() & ~Qt::KeyboardModifiers(Qt::ControlModifier);
    QMouseEvent right(QEvent::MouseButtonPress, press.position(), press.globalPosition(), Qt::RightButton,
                      Qt::RightButton, modifiers, press.pointingDevice());
    const QPointer<QWidget> self = view;
    QApplication::sendEvent(view, &right);
    if (!self) return;
    QContextMenuEvent menu(QContextMenuEvent::Mouse, press.position().toPoint(), press.globalPosition().toPoint(),
                           modifiers);
    QApplication::sendEvent(view, &menu);
}

void HYControlClickableView::mousePressEvent(QMouseEvent* event) {
    if (isControlClick(*event)) return sendRightClick(this, *event);
    QWidget::mousePressEvent(event);
}

HYMouseTrackingCellView::HYMouseTrackingCellView(QWidget* parent) : QWidget(parent) {
    setAttribute(Qt::WA_Hover);
}

void HYMouseTrackingCellView::setMouseInside(bool isInside) {
    if (std::exchange(mouseInside_, isInside) == isInside) return;
    mouseInsideDidChange();
    Q_EMIT mouseInsideChanged(isInside);
}

bool HYMouseTrackingCellView::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::Enter:
        setMouseInside(true);
        break;
    case QEvent::Leave:
    case QEvent::Hide:
        setMouseInside(false);
        break;
    case QEvent::Show: // scrolled under a resting pointer, or away from it
    case QEvent::Move:
    case QEvent::Resize:
        setMouseInside(isVisible() && rect().contains(mapFromGlobal(QCursor::pos())));
        break;
    default:
        break;
    }
    return QWidget::event(event);
}

void NMImageBackgroundView::setBackgroundImageName(const QString& name) {
    name_ = name;
    update();
}

void NMImageBackgroundView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    drawImage(painter, QRectF(rect()), imageNamed(name_));
}

} // namespace vela
