#include "app/core/sources/templates/HYAnimationTemplate.h"

#include "app/base/uikit/controls/images/NumberedImages.h"

#include <QPainter>

namespace vela {

bool HYAnimationTemplate::updateTemplateWithCompositionURL(const QUrl& url) {
    if (!HYProtocolCompositionTemplate::updateTemplateWithCompositionURL(url)) return false;
    QImage shape = previewImage().convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (shape.isNull()) return true;
    QPainter painter(&shape);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(shape.rect(), iconColor());
    painter.end();
    previewImage = shape;
    return true;
}

} // namespace vela
