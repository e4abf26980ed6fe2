#include "app/core/rendering/NMFrameConverter.h"

#include "app/core/rendering/NMVideoFrame.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageWriter>
#include <algorithm>
#include <cmath>

namespace vela {

namespace {

QByteArray write(QImage image, const char* format, int quality) {
    if (image.isNull()) return {};
    image.setColorSpace(QColorSpace::SRgb);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    buffer.open(QIODevice::WriteOnly);
    QImageWriter writer(&buffer, format);
    writer.setQuality(quality);
    return writer.write(image) ? bytes : QByteArray();
}

} // namespace

QImage NMFrameConverter::createImageFromFrame(const NMVideoFrame& frame, const QSizeF& size) {
    Image picture = frame.videoFrame();
    if (!picture || picture.isInfinite() || picture.extent().isEmpty()) return {};
    QSizeF own = picture.size();
    if (size.width() <= 0 || size == own) return picture.toImage();
    QSizeF fitted = aspectFitImageWithSize(own, size, false);
    return PixelBuffer::image(picture.pixels({int(std::floor(fitted.width())), int(std::floor(fitted.height()))}));
}

QByteArray NMFrameConverter::convertFrameToJPEG(const NMVideoFrame& frame, const QSizeF& size, double quality) {
    // Multiplied by alpha, the colours already lie over black.
    QImage image = createImageFromFrame(frame, size);
    image.reinterpretAsFormat(QImage::Format_RGB32);
    return write(image, "JPEG", int(std::lround(std::clamp(quality, 0., 1.) * 100)));
}

QByteArray NMFrameConverter::convertFrameToPNG(const NMVideoFrame& frame, const QSizeF& size) {
    return write(createImageFromFrame(frame, size), "PNG", -1);
}

QSizeF NMFrameConverter::aspectFitImageWithSize(const QSizeF& imageSize, const QSizeF& containerSize, bool scalingUp) {
    double width = containerSize.width(), height = containerSize.height();
    if (imageSize.isEmpty() || containerSize.isEmpty()) return {0, 0};
    if (width / height > imageSize.width() / imageSize.height()) {
        if (!scalingUp) height = std::min(height, imageSize.height());
        return {height / imageSize.height() * imageSize.width(), height};
    }
    if (!scalingUp) width = std::min(width, imageSize.width());
    return {width, width / imageSize.width() * imageSize.height()};
}

} // namespace vela
