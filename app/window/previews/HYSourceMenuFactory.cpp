#include "app/window/previews/HYSourceMenuFactory.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/window/mixer/HYAudioControl.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QLabel>

namespace vela {

static constexpr int meterWidth = 35;

HYClickableTextField* HYSourceMenuFactory::createSourceLabel(QWidget* monitor) {
    auto* label = new HYClickableTextField(monitor);
    const HYTheme& theme = themeFor(monitor);
    label->setLooksLikeLabel(true);
    label->setAlignment(Qt::AlignCenter);
    QPalette colors = label->palette();
    colors.setColor(QPalette::Window, theme.translucentBackgroundColor);
    label->setPalette(colors);
    label->setBackgroundRole(QPalette::Window);
    label->setAutoFillBackground(true);
    label->hide();

    auto* icon = new QLabel;
    icon->setPixmap(imageNamed(QStringLiteral("Gear"), {}, theme.foregroundColor).pixmap(13, 13));
    auto* row = new QHBoxLayout(label);
    row->setContentsMargins(0, 0, 4, 0);
    row->addWidget(icon, 0, Qt::AlignRight);
    return label;
}

HYAudioControl* HYSourceMenuFactory::createAudioMeter(QWidget* monitor) {
    auto* meter = new HYAudioControl(HYAudioControl::Linear, monitor);
    meter->setKnobEnabled(false);
    meter->setDrawDBTicks(true);
    meter->show();
    return meter;
}

void HYSourceMenuFactory::setFrameOfSourceLabel(QWidget& label, bool hasMeter) {
    constexpr int bottomInset = 10, height = 17, widest = 250;
    const QSize room = label.parentWidget()->size();
    const int free = room.width() - (hasMeter ? meterWidth : 0), width = std::clamp(int(0.9 * free), 0, widest);
    const int left = std::min((room.width() - width) / 2, free - width - int(0.05 * free));
    label.setGeometry(left, room.height() - bottomInset - height, width, height);
}

void HYSourceMenuFactory::setFrameOfAudioMeter(QWidget& meter) {
    const QSize room = meter.parentWidget()->size();
    meter.setGeometry(room.width() - meterWidth, 0, meterWidth, room.height());
}

} // namespace vela
