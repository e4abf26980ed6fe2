#include "platform/ui/KeyboardFrame.h"

#include <QFocusEvent>
#include <QPainter>

namespace vela {

KeyboardFrame::KeyboardFrame(QWidget* list) : QWidget(list) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    hide();
    list->installEventFilter(this);
}

bool KeyboardFrame::eventFilter(QObject*, QEvent* event) {
    const QRect around = parentWidget()->rect();
    if (event->type() == QEvent::Resize) {
        setGeometry(around);
        setMask(QRegion(around) - around.adjusted(2, 2, -2, -2)); // what moves in the list need not draw it
    }
    if (event->type() == QEvent::FocusOut) hide();
    if (event->type() != QEvent::FocusIn) return false;
    // Menus, questions and finished names give the keyboard back, and change nothing.
    const auto reason = static_cast<QFocusEvent*>(event)->reason();
    if (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason) isByTab_ = true;
    if (reason == Qt::MouseFocusReason) isByTab_ = false;
    setVisible(isByTab_);
    return false;
}

void KeyboardFrame::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), palette().color(QPalette::Highlight).lighter(150));
}

} // namespace vela
