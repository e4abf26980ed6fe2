#include "LayerPicture.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "platform/ui/Images.h"

#include <QCache>
#include <QPainter>

namespace vela {

static void draw(QPainter& painter, const QImage& preview) {
    const HYTheme& theme = HYTheme::sharedTheme();
    const QRectF bounds(QPointF(), layerPictureSize);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(theme.layerStackBackgroundColor);
    painter.drawRoundedRect(bounds, theme.cornerRadius, theme.cornerRadius);
    if (preview.isNull())
        return drawImage(painter, QRectF(bounds.center() - QPointF(12, 12), QSizeF(24, 24)),
                         imageNamed("GenericLayerIcon", {}, theme.foregroundColor));
    const QSize pixels = painter.deviceTransform().mapRect(bounds).size().toSize();
    const QImage scaled = preview.scaled(pixels, Qt::KeepAspectRatioByExpanding, Qt::SmoothTransformation);
    const double scale = bounds.width() / pixels.width();
    QBrush brush(scaled);
    brush.setTransform(QTransform::fromScale(scale, scale)
                           .translate((pixels.width() - scaled.width()) / 2, (pixels.height() - scaled.height()) / 2));
    painter.setBrush(brush);
    painter.drawRoundedRect(bounds, theme.cornerRadius, theme.cornerRadius);
}

QIcon layerPicture(const HYLayerTemplate* layerTemplate) {
    static auto& pictures = *new QCache<qint64, QIcon>;
    const QImage preview = layerTemplate ? layerTemplate->previewImage() : QImage();
    if (const QIcon* known = pictures.object(preview.cacheKey())) return *known;
    const QIcon picture = highResolutionImage(layerPictureSize, [preview](QPainter& on) { draw(on, preview); });
    pictures.insert(preview.cacheKey(), new QIcon(picture));
    return picture;
}

} // namespace vela
