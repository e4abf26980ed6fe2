#include "launch/windows/Labels.h"

#include <QLabel>

namespace vela {

QLabel* smallLabel(const QString& text, bool isSecondary) {
    auto* label = new QLabel(text);
    QFont small = label->font();
    small.setPointSizeF(small.pointSizeF() * 0.85);
    label->setFont(small);
    label->setTextFormat(Qt::PlainText);
    if (isSecondary) {
        QPalette palette = label->palette();
        QColor color = palette.color(QPalette::WindowText);
        color.setAlphaF(0.65f);
        palette.setColor(QPalette::WindowText, color);
        label->setPalette(palette);
    }
    return label;
}

} // namespace vela
