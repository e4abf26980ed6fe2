#include "app/base/uikit/controls/buttons/HYThemeAttachedDisclosureButton.h"

#include "app/base/uikit/controls/HYTheme.h"

#include <QPainter>

namespace vela {

HYThemeAttachedDisclosureButton::HYThemeAttachedDisclosureButton(const QString& action, QWidget* parent)
    : HYThemeButton(QString(), action, parent) {
    blinkingTimer_.setInterval(500);
    connect(&blinkingTimer_, &QTimer::timeout, this, [this] {
        flashesNow_ = !flashesNow_;
        update();
    });
}

void HYThemeAttachedDisclosureButton::setSeeksForAttention(bool seeks) {
    if (seeks == blinkingTimer_.isActive()) return;
    flashesNow_ = false;
    if (seeks)
        blinkingTimer_.start();
    else
        blinkingTimer_.stop();
    update();
}

QSize HYThemeAttachedDisclosureButton::sizeHint() const {
    return {18, superButton_ ? superButton_->sizeHint().height() : HYThemeButton::sizeHint().height()};
}

void HYThemeAttachedDisclosureButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    const HYThemeButton* leading = superButton_ ? superButton_.data() : this;
    QColor fill = leading->isEnabled()
                      ? theme.backgroundColorForState(leading->isHighlighted() || isHighlighted(), false, false)
                      : QColor::fromRgbF(0.3f, 0.3f, 0.3f);
    if (flashesNow_) fill = Qt::yellow;

    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const double half = 0.5 / devicePixelRatio();
    const QRectF frame = QRectF(rect()).adjusted(0, half, -half, -half);
    painter.fillPath(roundedSides(frame, theme.cornerRadius, false, true), fill);
    painter.fillRect(QRectF(0, 4, 1, height() - 8), theme.windowFrameBackgroundColor);
    if (!flashesNow_)
        return theme.drawDisclosureSymbolInRect(painter, frame, isHighlighted(), state() != ControlState::Off,
                                                !isEnabled());
    HYTheme dark; // light strokes would drown in the yellow
    dark.foregroundColor = theme.windowContentBackgroundColor;
    dark.drawDisclosureSymbolInRect(painter, frame, false, state() != ControlState::Off, false);
}

} // namespace vela
