#include "app/core/sources/kinds/ImageFile.h"

#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"
#include "platform/graphics/PictureFile.h"
#include "platform/threads/ThreadChecks.h"

#include <QXmlStreamReader>
#include <unistd.h>

namespace vela {

using namespace std::chrono_literals;

static QImage readyToDraw(QImage picture) {
    if (picture.isNull()) return {};
    picture = inUsualColors(std::move(picture));
    picture.convertTo(picture.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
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

static QSize uprightSize(const QImageReader& reader) {
    const QSize size = reader.size().expandedTo({0, 0});
    return reader.transformation() & QImageIOHandler::TransformationRotate90 ? size.transposed() : size;
}

QSize ImageFile::sizeOf(const QString& path) {
    QImageReader reader;
    openPicture(reader, path);
    // A drawing is read whole for its size, with all the files that it names.
    if (reader.format().startsWith("svg") && namesOtherFiles(readFile(path).valueOr({}))) return {0, 0};
    return uprightSize(reader);
}

std::atomic<qint64> ImageFile::roomForWholePhotos = qint64(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 8;

static std::atomic<qint64> roomTaken = 0; // bytes of all pictures that are held

static std::shared_ptr<const void> takeRoom(qint64 bytes) {
    roomTaken += bytes;
    return {nullptr, [bytes](const void*) { roomTaken -= bytes; }};
}

bool ImageFile::isRoomTaken() {
    return roomTaken > 3 * roomForWholePhotos;
}

// Enough for a photo that fills the program: it has other proportions, and gets smaller in steps. As long as there is
// twice the room, also for one of which only a part is shown.
static qint64 bytesToFill(QSize program) {
    const qint64 least = roomTaken < 2 * ImageFile::roomForWholePhotos ? 3840 * 2160 : 2 * 1920 * 1080; // pixels
    return 4 * std::max(least, 2 * qint64(program.width()) * program.height());
}

ImageFile ImageFile::decode(const QByteArray& bytes, QSize program) {
    QBuffer file;
    file.setData(bytes);
    QImageReader reader(&file);
    reader.setAutoTransform(true);
    if (!reader.canRead()) return {};
    const int count = reader.imageCount();
    const bool isAnimated = count > 1 && reader.supportsAnimation(), isIcon = reader.format().startsWith("ic");
    const bool isDrawing = reader.format().startsWith("svg");
    if (reader.format() == "svg" && isOfAnySize(bytes))
        reader.setScaledSize(reader.size().scaled(1920, 1080, Qt::KeepAspectRatio));
    const bool isWhole = isAnimated || isIcon || isDrawing || roomTaken < roomForWholePhotos;
    const QSize whole = uprightSize(reader);
    QImage picture = isWhole ? readPicture(reader) : readPicture(reader, bytesToFill(program));
    for (int index = 1; isIcon && index < count && reader.jumpToImage(index); ++index)
        if (QImage other = reader.read(); other.width() > picture.width()) picture = other;

    ImageFile content{readyToDraw(std::move(picture)), isAnimated ? bytes : QByteArray()};
    if (!isWhole && !whole.isEmpty()) content.size = whole;
    content.room = takeRoom(content.picture.sizeInBytes());
    return content;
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

// Null when all rounds are over. Of other formats than GIF the library doesn't tell their number reliably.
QImage ImageAnimation::readNext() {
    if (QImage next = reader_ ? reader_->read() : QImage(); !next.isNull()) return next;
    if (reader_ && repeats_-- == 0) return {};
    const bool isFirst = !reader_;
    reader_.reset();
    file_.close();
    reader_ = std::make_unique<QImageReader>(&file_);
    if (isFirst && reader_->format() == "gif") repeats_ = reader_->loopCount();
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
