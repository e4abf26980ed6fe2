#include "app/base/uikit/controls/buttons/HYThemeDisclosureButton.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QPainter>

namespace vela {

HYThemeDisclosureButton::HYThemeDisclosureButton(const QString& title, const QString& action, QWidget* parent)
    : Button(title, action, parent) {
    setBordered(false);
}

void HYThemeDisclosureButton::paintEvent(QPaintEvent*) {
    const QColor color = themeFor(this).foregroundColorForState(isHighlighted(), false, !isEnabled());
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    drawContent(painter, QRectF(rect()), color, color);
    drawFocusRing(painter, 3);
}

HYThemeDisclosureGroupButton::HYThemeDisclosureGroupButton(const QString& title, const QString& action, QWidget* parent)
    : Button(title, action, parent) {
    setIsToggle(true);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void HYThemeDisclosureGroupButton::setLiveState(int liveState) {
    liveState_ = liveState;
    update();
}

QSize HYThemeDisclosureGroupButton::sizeHint() const {
    const QFontMetrics metrics(font());
    return {metrics.horizontalAdvance(title()) + 57, std::max(24, metrics.height() + 6)};
}

void HYThemeDisclosureGroupButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(rect(), liveState_ ? theme.colorForLiveState(liveState_) : theme.disclosureGroupButtonColor);
    const QRectF titleRect = QRectF(rect()).adjusted(10, 0, -45, 0);
    painter.setPen(theme.foregroundColorForState(isHighlighted(), false, !isEnabled()));
    painter.drawText(titleRect, Qt::AlignVCenter | Qt::AlignLeft,
                     QFontMetricsF(font()).elidedText(title(), Qt::ElideRight, titleRect.width()));
    if (underMouse()) {
        QFont small = font();
        small.setPixelSize(11);
        painter.setFont(small);
        // On the colour of a live state grey would not be read.
        painter.setPen(liveState_ ? theme.textColorForLiveState(liveState_) : QColor::fromRgbF(0.4f, 0.4f, 0.4f));
        painter.drawText(QRectF(titleRect.right(), 0, 37, height()), Qt::AlignVCenter | Qt::AlignRight,
                         state() == ControlState::Off ? tr("Show") : tr("Hide"));
    }
    drawFocusRing(painter, 0);
}

} // namespace vela
