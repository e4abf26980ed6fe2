#include "app/base/uikit/controls/buttons/HYThemeSwitch.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QPainter>
#include <QPainterPath>

namespace vela {

namespace {

// Around the shape, as soft as its blur is wide.
void drawOuterShadow(QPainter& painter, const QPainterPath& shape, const ThemeShadow& shadow) {
    const int steps = std::max(1, int(shadow.blurRadius * 2));
    QColor color = shadow.color;
    color.setAlphaF(shadow.color.alphaF() / steps);
    painter.save();
    painter.translate(shadow.offset.x(), -shadow.offset.y());
    for (int i = steps; i > 0; --i) {
        painter.setPen(QPen(color, 2 * shadow.blurRadius * i / steps));
        painter.setBrush(Qt::NoBrush);
        painter.drawPath(shape);
    }
    painter.restore();
}

// From the edge inwards, within the shape.
void drawInnerShadow(QPainter& painter, const QPainterPath& shape, const ThemeShadow& shadow) {
    const int steps = 3;
    QColor color = shadow.color;
    color.setAlphaF(shadow.color.alphaF() / steps);
    const QPainterPath moved = shape.translated(shadow.offset.x(), -shadow.offset.y());
    for (int i = 1; i <= steps; ++i) {
        QPainterPathStroker edge;
        edge.setWidth(2 * shadow.blurRadius * i / steps);
        painter.fillPath(edge.createStroke(moved).united(shape.subtracted(moved)).intersected(shape), color);
    }
}

} // namespace

HYThemeSwitch::HYThemeSwitch(const QString& action, QWidget* parent)
    : HYButtonWithContextMenu(QString(), action, parent) {
    setIsToggle(true);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void HYThemeSwitch::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    if (!isEnabled()) painter.setOpacity(0.45);

    QRectF track = rectForFrameWithShadow(QRectF(rect()), theme.controlSwitchOuterShadow);
    track.moveTop(height() - track.bottom()); // the shadow falls upwards, y points down here
    const double diameter = track.height();
    QPainterPath trackPath, knob;
    trackPath.addRoundedRect(track, diameter / 2, diameter / 2);
    drawOuterShadow(painter, trackPath, theme.controlSwitchOuterShadow);
    painter.fillPath(trackPath, theme.colorForSwitchState(int(state())));
    drawInnerShadow(painter, trackPath, theme.controlSwitchInnerShadow);

    const double left = state() == ControlState::On ? track.right() - diameter : track.left();
    knob.addEllipse(QRectF(left, track.top(), diameter, diameter));
    drawOuterShadow(painter, knob, theme.controlKnobOuterShadow);
    painter.fillPath(knob, isHighlighted() ? HYHighlightedColor(theme.controlKnobColor) : theme.controlKnobColor);
    drawInnerShadow(painter, knob, theme.controlKnobInnerShadow);
    if (!hasFocus()) return;
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(150), 1.5));
    painter.setBrush(Qt::NoBrush);
    painter.drawPath(trackPath);
}

} // namespace vela
