#include "LayerPreview.h"

#include "platform/composition/CompositionRenderer.h"
#include "platform/graphics/Canvas.h"

#include <QBuffer>
#include <QLinearGradient>

namespace vela {

static constexpr QSize previewSize(480, 270);

// Hills under an evening sky.
static PixelBufferRef examplePicture() {
    Canvas canvas(previewSize);
    const double width = previewSize.width(), height = previewSize.height();
    QLinearGradient sky(0, 0, 0, height);
    sky.setColorAt(0, QColor("#27406b"));
    sky.setColorAt(1, QColor("#f2a56b"));
    canvas.fill(QRectF(0, 0, width, height), sky);
    QPainterPath sun, hills;
    sun.addEllipse(QPointF(width * 0.68, height * 0.5), height * 0.13, height * 0.13);
    canvas.fill(sun, QColor("#ffe3b0"));
    hills.moveTo(0, height * 0.62);
    hills.cubicTo(width * 0.3, height * 0.4, width * 0.5, height * 0.95, width, height * 0.6);
    hills.lineTo(width, height);
    hills.lineTo(0, height);
    canvas.fill(hills, QColor("#2b3550"));
    return canvas.finish();
}

QByteArray layerPreview(const CompositionRef& layer) {
    const PixelBufferRef example = examplePicture();
    CompositionRenderer renderer(layer);
    for (const QString& key : layer->inputKeys())
        if (layer->attributes().value(key).toMap().value(PortAttributeTypeKey) == PortTypeImage)
            renderer.setValue(QVariant::fromValue(example), key);
    renderer.setValue(true, QStringLiteral("hyIn_PreviewMode"));
    renderer.renderImage(previewSize, 0);
    const QImage drawn = PixelBuffer::image(renderer.renderImage(previewSize, 1)); // all have arrived by then
    if (drawn == QImage(PixelBuffer::image(Canvas(previewSize).finish()))) return {};

    Canvas canvas(previewSize);
    QLinearGradient ground(0, 0, 0, previewSize.height());
    ground.setColorAt(0, QColor("#4a5260"));
    ground.setColorAt(1, QColor("#2c313a"));
    canvas.fill(QRectF(QPointF(), previewSize), ground);
    canvas.drawImage(Image(drawn));
    QByteArray file;
    QBuffer buffer(&file);
    PixelBuffer::image(canvas.finish()).convertToFormat(QImage::Format_RGB32).save(&buffer, "PNG");
    return file;
}

} // namespace vela
