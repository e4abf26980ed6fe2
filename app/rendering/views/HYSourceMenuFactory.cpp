#include "views/HYSourceMenuFactory.h"

#include "controls/HYTheme.h"
#include "controls/fields/HYClickableTextField.h"
#include "ui/Images.h"

#include <QHBoxLayout>
#include <QLabel>

namespace vela {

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

void HYSourceMenuFactory::setFrameOfSourceLabel(QWidget& label) {
    constexpr int bottomInset = 10, height = 17, widest = 250;
    const QSize room = label.parentWidget()->size();
    const int width = std::min(int(0.9 * room.width()), widest);
    label.setGeometry((room.width() - width) / 2, room.height() - bottomInset - height, width, height);
}

void HYSourceMenuFactory::setFrameOfAudioMeter(QWidget& meter) {
    constexpr int width = 35;
    const QSize room = meter.parentWidget()->size();
    meter.setGeometry(room.width() - width, 0, width, room.height());
}

} // namespace vela
