#include "app/base/uikit/controls/views/DragWatch.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QWidget>

namespace vela {

static bool isButtonDown() {
    return QGuiApplication::mouseButtons() & Qt::LeftButton;
}

DragWatch::DragWatch(QWidget* control, std::function<void()> end) : end_(std::move(end)) {
    control->installEventFilter(this);
}

bool DragWatch::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
        if (static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton && isButtonDown()) watch_.start(50, this);
        break;
    case QEvent::MouseMove:
        if (!(static_cast<QMouseEvent*>(event)->buttons() & Qt::LeftButton)) end_();
        break;
    case QEvent::Hide:
        end_();
        break;
    default:
        break;
    }
    return false;
}

void DragWatch::timerEvent(QTimerEvent*) {
    if (isButtonDown()) return;
    watch_.stop();
    end_();
}

} // namespace vela
