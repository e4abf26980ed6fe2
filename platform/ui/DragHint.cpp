#include "platform/ui/DragHint.h"

#include "platform/ui/ToolTips.h"

#include <QWidget>

namespace vela {

void showDragHint(QWidget& view, const QPoint& place, const QString& text) {
    constexpr int milliseconds = 6000;
    const QRect near = QRect(place, QSize(1, 1)).adjusted(-40, -40, 40, 40); // beyond it the words follow the pointer
    showToolTip(view.mapToGlobal(place), text, view, near, milliseconds);
}

} // namespace vela
