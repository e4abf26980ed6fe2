#include "app/base/uikit/controls/views/Fading.h"

#include <QGraphicsOpacityEffect>
#include <QPropertyAnimation>
#include <QWidget>

namespace vela {

void fadeIn(QWidget* view, int milliseconds) {
    auto* opacity = new QGraphicsOpacityEffect(view);
    opacity->setOpacity(0);
    view->setGraphicsEffect(opacity);
    auto* fade = new QPropertyAnimation(opacity, "opacity", opacity);
    fade->setDuration(milliseconds);
    fade->setEndValue(1.0);
    fade->setEasingCurve(QEasingCurve::InOutQuad);
    // An effect costs at each redraw, so it goes when it is done: a moment later, since the animation goes with it.
    QObject::connect(
        fade, &QPropertyAnimation::finished, view, [view] { view->setGraphicsEffect(nullptr); }, Qt::QueuedConnection);
    fade->start();
}

} // namespace vela
