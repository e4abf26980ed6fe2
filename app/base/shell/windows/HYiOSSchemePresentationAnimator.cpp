#include "app/base/shell/windows/HYiOSSchemePresentationAnimator.h"

#include <QPainterPath>
#include <QPropertyAnimation>

namespace vela {

static QPropertyAnimation* slide(QWidget* view, const QRect& to, double seconds) {
    auto* animation = new QPropertyAnimation(view, "geometry", view);
    animation->setDuration(int(seconds * 1000));
    animation->setStartValue(view->geometry());
    animation->setEndValue(to);
    animation->setEasingCurve(QEasingCurve::InOutSine);
    animation->start(QAbstractAnimation::DeleteWhenStopped);
    return animation;
}

QRect HYiOSSchemePresentationAnimator::frame(const QWidget* view, const QWidget* within, bool isOutside) const {
    const QSize room = within->size();
    const int inset = qRound(animationSettings.frameInsetValue.x()), height = view->height();
    const int rest = room.height() - height; // at the lower edge
    QRect frame(inset, rest - qRound(animationSettings.frameInsetValue.y()), room.width() - 2 * inset, height);
    if (!isOutside) return frame;
    switch (animationSettings.animationDirection) {
    case AnimationDirection::topDown:
        frame.moveTop(-height);
        break;
    case AnimationDirection::bottomUp:
        frame.moveTop(room.height());
        break;
    case AnimationDirection::leftToRight:
        frame.moveLeft(inset - room.width());
        frame.moveTop(rest);
        break;
    case AnimationDirection::rightToLeft:
        frame.moveLeft(inset + room.width());
        frame.moveTop(rest);
        break;
    }
    return frame;
}

void HYiOSSchemePresentationAnimator::animatePresentation(ViewController& presented, ViewController& from) const {
    QWidget *view = presented.view(), *within = from.view();
    const QRect start = frame(view, within, true);
    view->setParent(within);
    view->setGeometry(start);
    if (const double radius = animationSettings.cornerRadius.value_or(0); radius > 0) {
        QPainterPath shape;
        shape.addRoundedRect(view->rect(), radius, radius);
        view->setMask(QRegion(shape.toFillPolygon().toPolygon()));
    } else {
        view->clearMask();
    }
    view->show();
    view->raise();
    slide(view, frame(view, within, false), animationSettings.animationShowDuration);
}

void HYiOSSchemePresentationAnimator::animateDismissal(ViewController& presented, ViewController& from) const {
    QWidget* view = presented.view();
    auto* animation = slide(view, frame(view, from.view(), true), animationSettings.animationHideDuration);
    QObject::connect(animation, &QAbstractAnimation::finished, view, [view] {
        view->hide();
        view->setParent(nullptr);
    });
}

} // namespace vela
