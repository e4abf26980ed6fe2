#include "app/window/outputlist/OutputStartButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"

#include <QPainter>

namespace vela {

OutputStartButton::OutputStartButton(const QString& action) : LiveSwitch(QStringLiteral("Start"), action) {
    setObjectName(action);
    setFont(themeFont(Font::Live));
    setFixedSize(48, 28);
}

void OutputStartButton::setLiveState(HYLiveState state) {
    setLiveState(int(state));
    state_ = state;
    setTitle(isOnAir(state) && state != HYLiveState::LiveShutdown ? "Stop" : "Start");
    setEnabled(state != HYLiveState::Off);
    update();
}

void OutputStartButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const QColor color = theme.colorForLiveState(int(state_));
    const QColor fill = isOnAir(state_) ? color : theme.wellColor;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(isEnabled() ? color : fill);
    painter.setBrush(isHighlighted() ? HYHighlightedColor(fill) : fill);
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), theme.cornerRadius, theme.cornerRadius);
    painter.setPen(isOnAir(state_) ? theme.textColorForLiveState(int(state_)) : color);
    painter.drawText(rect(), Qt::AlignCenter, title());
    drawFocusRing(painter, theme.cornerRadius);
}

} // namespace vela
