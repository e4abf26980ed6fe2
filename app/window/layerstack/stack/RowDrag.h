#pragma once

#include "platform/ui/DragAndDrop.h"

#include <QPainter>

namespace vela {

// In what a dragged row carries: its place in its list.
inline const QString previousIndexKey = QStringLiteral("PreviousIndex");

// The row as it follows the pointer.
inline QPixmap dragImage(QWidget& row) {
    QPixmap picture(row.size() * row.devicePixelRatio());
    picture.setDevicePixelRatio(row.devicePixelRatio());
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setOpacity(0.8);
    row.render(&painter, {}, {}, QWidget::DrawChildren);
    return picture;
}

} // namespace vela
