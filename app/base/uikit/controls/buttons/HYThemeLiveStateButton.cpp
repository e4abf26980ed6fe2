#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/values/HYLiveState.h"
#include "platform/ui/Images.h"

#include <QPainter>

namespace vela {

namespace {
QColor grey(float white) {
    return QColor::fromRgbF(white, white, white);
}
} // namespace

LiveSwitch::LiveSwitch(const QString& title, const QString& action, QWidget* parent)
    : HYThemeButton(title, action, parent) {
    connect(this, &QAbstractButton::pressed, this, [this] {
        pressedAt_ = hostSeconds();
        pressedState_ = state_.press(pressedAt_);
    });
}

void LiveSwitch::setLiveState(int liveState) {
    state_.show(liveState);
    update();
}

bool LiveSwitch::isPressedForOn() const {
    return pressedState_ != int(HYLiveState::LiveStartup) && pressedState_ != int(HYLiveState::Live);
}

HYThemeLiveStateButton::HYThemeLiveStateButton(const QString& title, const QString& action, QWidget* parent)
    : LiveSwitch(title, action, parent) {
    QFont strong = font(); // colours on grey are hard to read in thin letters
    strong.setWeight(QFont::DemiBold);
    setFont(strong);
}

void HYThemeLiveStateButton::setIsSetup(bool isSetup) {
    isSetup_ = isSetup;
    update();
}

QColor HYThemeLiveStateButton::titleColor(const HYTheme& theme) const {
    if (liveState()) return theme.colorForLiveState(liveState());
    return isSetup_ ? theme.foregroundColorForState(isHighlighted(), false, false) : grey(0.12f);
}

QColor HYThemeLiveStateButton::bezelColor(const HYTheme&) const {
    return grey(isEnabled() ? 0.4f : 0.3f);
}

HYThemeLiveButton::HYThemeLiveButton(const QString& action, QWidget* parent) : LiveSwitch(tr("Live"), action, parent) {
    setFont(themeFont(Font::Live));
}

void HYThemeLiveButton::setLiveState(int liveState) {
    LiveSwitch::setLiveState(liveState);
    setState(isOnAir(HYLiveState(liveState))); // for those who hear it
}

void HYThemeLiveButton::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QColor fill = theme.colorForLiveState(liveState());
    if (isHighlighted()) fill = HYHighlightedColor(fill);
    painter.setPen(Qt::NoPen);
    painter.setBrush(fill);
    painter.drawRoundedRect(rect(), theme.cornerRadius, theme.cornerRadius);
    const QColor text = theme.textColorForLiveState(liveState());
    painter.setPen(text);
    painter.drawText(rect(), Qt::AlignCenter | Qt::TextSingleLine, title());
    const double inset = 0.2 * width();
    const QIcon image = shownImage();
    drawImage(painter, QRectF(inset, inset, width() - 2 * inset, height() - 2 * inset),
              image.isMask() ? imageTintedWithColor(image, text) : image);
    drawFocusRing(painter, theme.cornerRadius);
}

} // namespace vela
