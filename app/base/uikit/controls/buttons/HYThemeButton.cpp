#include "app/base/uikit/controls/buttons/HYThemeButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/buttons/HYThemeAttachedDisclosureButton.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>

namespace vela {

QPainterPath roundedSides(const QRectF& rect, double radius, bool left, bool right) {
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    path.addRoundedRect(rect, radius, radius);
    if (!left) path.addRect(rect.adjusted(0, 0, -rect.width() / 2, 0));
    if (!right) path.addRect(rect.adjusted(rect.width() / 2, 0, 0, 0));
    return path.simplified();
}

void HYThemeButton::setAudioButton(unsigned kind) {
    audioButton_ = kind;
    update();
}

void HYThemeButton::setDisclosureButton(HYThemeAttachedDisclosureButton* button) {
    disclosureButton_ = button;
    if (button) button->setSuperButton(this);
    update();
}

HYThemeAttachedDisclosureButton* HYThemeButton::disclosureButton() const {
    return static_cast<HYThemeAttachedDisclosureButton*>(disclosureButton_.data());
}

QColor HYThemeButton::titleColor(const HYTheme& theme) const {
    const int on = int(state());
    switch (audioButton_) {
    case Mute:
        return theme.muteButtonForegroundColorForState(on, isHighlighted(), false, isEnabled());
    case Solo:
        return theme.soloButtonForegroundColorForState(on, isHighlighted(), false, isEnabled());
    case Toggle:
        return theme.toggleButtonForegroundColorForState(on, isHighlighted(), false, isEnabled());
    case ActiveInactive:
        return state() == ControlState::Off ? inactiveForegroundColor : activeForegroundColor;
    default:
        return theme.foregroundColorForState(isHighlighted(), false, !isEnabled());
    }
}

QColor HYThemeButton::imageColor(const HYTheme& theme) const {
    if (audioButton_ == Chain) return theme.chainButtonForegroundColorForState(int(state()));
    if (audioButton_ == Toggle)
        return theme.toggleButtonForegroundColorForState(int(state()), isHighlighted(), false, isEnabled());
    return theme.foregroundColorForState(isHighlighted(), false, !isEnabled());
}

QColor HYThemeButton::bezelColor(const HYTheme& theme) const {
    const int on = int(state());
    switch (audioButton_) {
    case Mute:
        return theme.muteButtonBackgroundColorForState(on, isHighlighted(), false, isEnabled());
    case Solo:
        return theme.soloButtonBackgroundColorForState(on, isHighlighted(), false, isEnabled());
    case Toggle:
        return theme.toggleButtonBackgroundColorForState(on, isHighlighted(), false, isEnabled());
    case Chain:
        return Qt::transparent;
    case ActiveInactive:
        return state() == ControlState::Off ? inactiveBackgroundColor : activeBackgroundColor;
    default:
        return theme.backgroundColorForState(isHighlighted(), false, !isEnabled());
    }
}

QPainterPath HYThemeButton::bezel(double radius) const {
    const double half = 0.5 / devicePixelRatio();
    return roundedSides(QRectF(rect()).adjusted(half, half, disclosureButton_ ? 0 : -half, -half), radius, true,
                        !disclosureButton_);
}

void HYThemeButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    if (isBordered()) painter.fillPath(bezel(theme.cornerRadius), bezelColor(theme));
    drawContent(painter, QRectF(rect()), titleColor(theme), imageColor(theme));
    drawFocusRing(painter, theme.cornerRadius);
}

void HYThemeButton::updateDisclosureButton() {
    if (disclosureButton_) disclosureButton_->update();
}

void HYThemeButton::changeEvent(QEvent* event) {
    HYButtonWithContextMenu::changeEvent(event);
    if (event->type() == QEvent::EnabledChange) updateDisclosureButton();
}

void HYThemeButton::mousePressEvent(QMouseEvent* event) {
    const quint64 before = std::exchange(pressedAt_, event->timestamp());
    if (before && pressedAt_ - before < quint64(QApplication::doubleClickInterval())) return;
    HYButtonWithContextMenu::mousePressEvent(event);
    updateDisclosureButton();
}

void HYThemeButton::mouseReleaseEvent(QMouseEvent* event) {
    const QPointer<HYThemeButton> self = this; // the action may end it
    HYButtonWithContextMenu::mouseReleaseEvent(event);
    if (self) updateDisclosureButton();
}

void HYThemeButton::mouseMoveEvent(QMouseEvent* event) {
    HYButtonWithContextMenu::mouseMoveEvent(event);
    updateDisclosureButton();
}

} // namespace vela
