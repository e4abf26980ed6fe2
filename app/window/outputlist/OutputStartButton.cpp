#include "app/window/outputlist/OutputStartButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/values/HYLiveState.h"

#include <QPainter>

namespace vela {

OutputStartButton::OutputStartButton(const QString& action) : LiveSwitch(QStringLiteral("Start"), action) {
    setObjectName(action);
    setFont(themeFont(Font::Live));
    setFixedSize(48, 28);
}

void OutputStartButton::setLiveState(int state) {
    LiveSwitch::setLiveState(state);
    setTitle(isOnAir(HYLiveState(state)) ? "Stop" : "Start");
    setEnabled(HYLiveState(state) != HYLiveState::Off);
    setToolTip(isEnabled() ? QString() : "This output is not set up yet.");
}

void OutputStartButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const bool isRunning = isOnAir(HYLiveState(liveState()));
    const QColor color = theme.colorForLiveState(liveState());
    const QColor fill = isRunning ? color : theme.wellColor;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(isEnabled() ? color : fill);
    painter.setBrush(isHighlighted() ? HYHighlightedColor(fill) : fill);
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), theme.cornerRadius, theme.cornerRadius);
    painter.setPen(isRunning ? theme.textColorForLiveState(liveState()) : color);
    painter.drawText(rect(), Qt::AlignCenter, title());
    drawFocusRing(painter, theme.cornerRadius);
}

} // namespace vela
