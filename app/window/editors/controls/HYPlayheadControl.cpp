#include "app/window/editors/controls/HYPlayheadControl.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QMouseEvent>
#include <QPainter>
#include <cmath>

namespace vela {

HYPlayheadControl::HYPlayheadControl(QWidget* parent)
    : QWidget(parent),
      playheadColor(palette().color(QPalette::WindowText)),
      frameColor(themeFor(this).wellColor),
      disabledColor(themeFor(this).liveStateOffColor) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void HYPlayheadControl::setDuration(double duration) {
    duration = std::isfinite(duration) ? std::max(duration, 0.0) : 0; // a stream has none
    if (std::exchange(duration_, duration) != duration) update();
}

void HYPlayheadControl::setPlayheadPosition(double position) {
    if (isBeingDragged_ || !std::isfinite(position)) return;
    if (std::exchange(position_, position) != position) update();
}

QRectF HYPlayheadControl::playheadRect() const {
    return {duration_ > 0 ? (width() - playheadWidth) * position_ / duration_ : 0, 0, playheadWidth, double(height())};
}

double HYPlayheadControl::positionAt(const QMouseEvent& event) const {
    const double travel = std::max(width() - playheadWidth, 1.0);
    return std::clamp((event.position().x() - playheadWidth / 2) / travel, 0.0, 1.0) * duration_;
}

void HYPlayheadControl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    painter.setPen(Qt::NoPen);
    const auto draw = [&](const QRectF& place, const QColor& color) {
        painter.setBrush(color);
        painter.drawRoundedRect(place, 2, 2);
    };
    const QRectF track(0, height() / 2 - 2, width(), 4), playhead = playheadRect();
    draw(track, frameColor);
    draw({track.topLeft(), QSizeF(playhead.right(), track.height())},
         isEnabled() ? palette().color(QPalette::Link) : disabledColor);
    draw(playhead, isEnabled() ? playheadColor : disabledColor);
}

void HYPlayheadControl::follow(const QMouseEvent& event, const std::function<void(double)>& handler) {
    const double position = positionAt(event);
    if (handler) handler(position);
    position_ = position;
    update();
}

void HYPlayheadControl::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    isBeingDragged_ = true;
    follow(*event, mouseDownHandler);
}

void HYPlayheadControl::mouseMoveEvent(QMouseEvent* event) {
    if (isBeingDragged_) follow(*event, mouseDraggedHandler);
}

void HYPlayheadControl::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) letGo(positionAt(*event));
}

void HYPlayheadControl::letGo(double position) {
    if (!isBeingDragged_) return;
    Q_EMIT released();
    if (mouseUpHandler) mouseUpHandler(position);
    isBeingDragged_ = false;
}

} // namespace vela
