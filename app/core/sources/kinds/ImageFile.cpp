#include "app/core/sources/kinds/ImageFile.h"

#include "platform/data/FileTypes.h"
#include "platform/graphics/PictureFile.h"
#include "platform/threads/ThreadChecks.h"

#include <QColorSpace>
#include <QXmlStreamReader>

namespace vela {

using namespace std::chrono_literals;

static QImage readyToDraw(QImage picture) {
    if (picture.isNull()) return {};
    const bool hasAlpha = picture.hasAlphaChannel();
    if (picture.colorSpace().isValid() && picture.colorSpace() != QColorSpace::SRgb) {
        picture.convertTo(hasAlpha ? QImage::Format_ARGB32 : QImage::Format_RGB32);
        picture.convertToColorSpace(QColorSpace::SRgb);
    }
    picture.convertTo(hasAlpha ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    return picture;
}

// Whether a drawing leaves its size to whoever shows it.
static bool isOfAnySize(const QByteArray& bytes) {
    QXmlStreamReader drawing(bytes);
    if (!drawing.readNextStartElement()) return false;
    const auto isMissing = [&](const char* name) {
        const auto side = drawing.attributes().value(QLatin1String(name));
        return side.isEmpty() || side.endsWith(u'%');
    };
    return isMissing("width") && isMissing("height");
}

QSize ImageFile::sizeOf(const QByteArray& bytes) {
    QBuffer file;
    file.setData(bytes);
    const QImageReader reader(&file);
    const QSize size = reader.size().expandedTo({0, 0});
    return reader.transformation() & QImageIOHandler::TransformationRotate90 ? size.transposed() : size;
}

ImageFile ImageFile::decode(const QByteArray& bytes) {
    QBuffer file;
    file.setData(bytes);
    QImageReader reader(&file);
    reader.setAutoTransform(true);
    if (!reader.canRead()) return {};
    const int count = reader.imageCount();
    const bool isAnimated = count > 1 && reader.supportsAnimation(), isIcon = reader.format().startsWith("ic");
    if (reader.format() == "svg" && isOfAnySize(bytes))
        reader.setScaledSize(reader.size().scaled(1920, 1080, Qt::KeepAspectRatio));
    QImage picture = readPicture(reader);
    for (int index = 1; isIcon && index < count && reader.jumpToImage(index); ++index)
        if (QImage other = reader.read(); other.width() > picture.width()) picture = other;
    return {readyToDraw(std::move(picture)), isAnimated ? bytes : QByteArray()};
}

QStringList ImageFile::types() {
    static const QStringList types = [] {
        QStringList found;
        for (const QByteArray& format : QImageReader::supportedImageFormats()) {
            const QString type = typeIdentifierForExtension(QString::fromLatin1(format));
            if (typeConformsTo(type, "public.image") && !found.contains(type)) found.append(type);
        }
        return found;
    }();
    return types;
}

std::shared_ptr<ImageAnimation> ImageAnimation::start(const QByteArray& bytes) {
    auto animation = std::make_shared<ImageAnimation>();
    animation->file_.setData(bytes);
    animation->file_.moveToThread(nullptr); // the queue has no thread of its own
    animation->animationQueue_.async([animation] { animation->animationNextFrame(); });
    return animation;
}

VideoFrameRef ImageAnimation::frame() const {
    std::lock_guard lock(mutex_);
    return frame_;
}

QImage ImageAnimation::readNext() {
    if (QImage next = reader_ ? reader_->read() : QImage(); !next.isNull()) return next;
    reader_.reset();
    file_.close();
    reader_ = std::make_unique<QImageReader>(&file_);
    return reader_->read();
}

void ImageAnimation::animationNextFrame() {
    requireCurrent(animationQueue_);
    const QImage picture = readyToDraw(readNext());
    if (picture.isNull()) return;
    VideoFrameRef next = std::make_shared<NMNSImageFrame>(picture);
    next->setIsAnimated(true);
    {
        std::lock_guard lock(mutex_);
        frame_.swap(next);
    }
    // Counted from when the frame was due, so that decoding does not slow the animation down. Files may say 0.
    const auto now = std::chrono::steady_clock::now();
    due_ = std::max(due_ + std::max(reader_->nextImageDelay() * 1ms, 20ms), now);
    animationQueue_.after(due_ - now, [weak = weak_from_this()] {
        if (const auto self = weak.lock()) self->animationNextFrame();
    });
}

} // namespace vela
