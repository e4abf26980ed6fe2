#include "app/base/uikit/controls/buttons/HYDropTargetVisualisationButton.h"

#include "app/base/uikit/controls/buttons/HYThemeButton.h"

#include <QPainter>

namespace vela {

namespace {
QColor withAlpha(QColor color, float alpha) {
    color.setAlphaF(alpha);
    return color;
}
QColor shadowed(const QColor& color, float level) {
    return QColor::fromRgbF(color.redF() * (1 - level), color.greenF() * (1 - level), color.blueF() * (1 - level));
}
} // namespace

HYDropTargetVisualisationButton::HYDropTargetVisualisationButton(const QString& title, const QString& inputKey,
                                                                 QWidget* parent)
    : Button(title, {}, parent), inputKey(inputKey) {
    QFont bold = font();
    bold.setBold(true);
    if (title.size() == 1) bold.setPixelSize(16);
    setFont(bold);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setMinimumSize(1, 1);
}

void HYDropTargetVisualisationButton::setEnds(bool isLeftEnd, bool isRightEnd) {
    isLeftEnd_ = isLeftEnd;
    isRightEnd_ = isRightEnd;
    update();
}

void HYDropTargetVisualisationButton::paintEvent(QPaintEvent*) {
    const QColor color = palette().color(QPalette::Highlight);
    const QColor fill =
        state() != ControlState::Off ? withAlpha(color, 0.92f) : withAlpha(shadowed(color, 0.25f), 0.75f);
    const QColor stroke = withAlpha(shadowed(color, 0.5f), 0.75f);
    const double radius = width() >= 10 && height() >= 10 ? 5 : 0;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(roundedSides(QRectF(rect()), radius, isLeftEnd_, isRightEnd_), fill);
    if (!isLeftEnd_) painter.fillRect(0, 0, 1, height(), stroke);
    if (!isRightEnd_) painter.fillRect(width() - 1, 0, 1, height(), stroke);
    painter.setPen(Qt::white);
    // Where there is little room the last word tells them apart: "E" of "Source E".
    const QFontMetrics metrics(font());
    const int room = std::max(0, width() - 4);
    const QString text = metrics.horizontalAdvance(title()) <= room ? title() : title().section(' ', -1);
    painter.drawText(rect(), Qt::AlignCenter, metrics.elidedText(text, Qt::ElideMiddle, room));
}

} // namespace vela
