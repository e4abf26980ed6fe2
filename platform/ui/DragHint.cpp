#include "platform/ui/DragHint.h"

#include <QToolTip>
#include <QWidget>

namespace vela {

void showDragHint(QWidget& view, const QPoint& place, const QString& text) {
    constexpr int milliseconds = 6000;
    if (text.isEmpty()) return QToolTip::hideText();
    const QRect near = QRect(place, QSize(1, 1)).adjusted(-40, -40, 40, 40); // beyond it the words follow the pointer
    // As rich text it is wrapped.
    QToolTip::showText(view.mapToGlobal(place), "<qt>" + text.toHtmlEscaped(), &view, near, milliseconds);
}

} // namespace vela
