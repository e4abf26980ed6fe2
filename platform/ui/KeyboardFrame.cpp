#include "platform/ui/KeyboardFrame.h"

#include <QAbstractScrollArea>
#include <QFocusEvent>
#include <QPainter>

namespace vela {

KeyboardFrame::KeyboardFrame(QAbstractScrollArea* list) : QWidget(list) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    hide();
    list->installEventFilter(this);
    list->viewport()->installEventFilter(this);
}

bool KeyboardFrame::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::Resize && watched != parent()) { // scroll bars lie above all else, and stay outside
        setGeometry(static_cast<QWidget*>(watched)->geometry());
        setMask(QRegion(rect()) - rect().adjusted(2, 2, -2, -2)); // what moves in the list need not draw it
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
