#include "app/core/sources/base/PersonPlaceholder.h"

#include <QPainter>

namespace vela {

VideoFrameRef personPlaceholder() {
    QImage picture(1280, 720, QImage::Format_RGB32);
    picture.fill(QColor(31, 36, 48));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(74, 84, 104));
    painter.drawEllipse(QPointF(640, 300), 110, 120);
    painter.drawEllipse(QPointF(640, 720), 260, 270);
    return std::make_shared<NMNSImageFrame>(picture);
}

} // namespace vela
