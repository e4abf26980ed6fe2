#include "app/core/sources/kinds/HYImageVideoSource.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/kinds/ImageFile.h"
#include "platform/data/Files.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

#include <QFileInfo>

namespace vela {

namespace {

// A photo that has fewer pixels than its file. Whoever places it still finds the size of the file.
class ReducedPhotoFrame : public NMCoreImageFrame {
public:
    ReducedPhotoFrame(const PixelBufferRef& pixels, QSize size)
        : NMCoreImageFrame(Image(pixels).fitted(QRectF({}, size))), pixels_(pixels), size_(size) {}
    QSize videoSize() const override { return size_; }
    PixelBufferRef imageBuffer() const override { return pixels_; }

private:
    const PixelBufferRef pixels_;
    const QSize size_;
};

VideoFrameRef frameOf(const ImageFile& content) {
    if (content.picture.isNull()) return nullptr;
    if (content.size == content.picture.size()) return std::make_shared<NMNSImageFrame>(content.picture);
    return std::make_shared<ReducedPhotoFrame>(PixelBuffer::fromImage(content.picture), content.size);
}

} // namespace

static const bool added =
    addSourceKind<HYImageVideoSource>("HYImageVideoSource", "com.nemba.velaCast.sources.imageSource",
                                      SourceTemplateRecord{.fileTypes = &HYImageVideoSource::supportedUTITypes,
                                                           .fileOrder = 1,
                                                           .makeWithFile = &HYImageVideoSource::withFileReference});

QStringList HYImageVideoSource::supportedUTITypes() {
    return ImageFile::types();
}

Ref<HYImageVideoSource> HYImageVideoSource::withImage(const Ref<Show>& show, const QImage& image, const QString& name) {
    auto source = make<HYImageVideoSource>(show);
    source->setImage(image);
    if (!name.isEmpty()) source->nameFallback = name;
    return source;
}

Ref<HYImageVideoSource> HYImageVideoSource::withFileReference(const Ref<Show>& show, const Ref<HYFileReference>& file) {
    auto source = make<HYImageVideoSource>(show);
    source->setupWithFileReference(file);
    return source;
}

void HYImageVideoSource::setup() {
    HYFileReferenceSource::setup();
    nameFallback = QStringLiteral("Image Source");
    filtersObservation_ = filters.observe(this, [this](const Change&) { handOnCurrentFrame(true); });
}

Result<void> HYImageVideoSource::setupWithProperties(const QVariantMap& properties) {
    if (auto done = HYFileReferenceSource::setupWithProperties(properties); !done) return done;
    if (!fileReference()) return restoreError(QStringLiteral("The image source names no file."));
    return {};
}

// ---- The image

void HYImageVideoSource::fileReferenceDidChange() {
    HYFileReferenceSource::fileReferenceDidChange();
    urlObservation_.reset();
    statusObservation_.reset();
    {
        std::lock_guard lock(mutex_);
        awaited_ = {}; // it was of the file before
    }
    const auto file = fileReference();
    if (!file) return;
    urlObservation_ = file->fileURL.observe(this, [this](const QUrl&) { loadImageFromFileReference(); });
    statusObservation_ = file->fileStatus.observe(
        this,
        [this](HYFileStatus status) {
            hasWarning = status != HYFileStatusFound;
            loadImageFromFileReference();
        },
        Initial | New);
}

bool HYImageVideoSource::loadImageFromFileReference() {
    const auto file = fileReference();
    if (!file || !file->canBeOpened()) return false;
    const QString path = file->fileURL().toLocalFile();
    const auto read = [path] { return readFile(path, qint64(1) << 30).valueOr({}); };
    const auto late = [weak = weakOf(this), file](const QByteArray& bytes) {
        if (const auto self = weak.lock(); self && self->fileReference() == file) self->takeImage(bytes);
    };
    const auto bytes = lookAtFile(path, briefPatience, read, late);
    return bytes && takeImage(*bytes);
}

bool HYImageVideoSource::takeImage(const QByteArray& bytes) {
    const size_t digest = qHash(bytes);
    if (std::lock_guard lock(mutex_); fileDigest_ == digest || awaited_.digest == digest) return true;
    constexpr qint64 photo = 4'000'000; // pixels
    const QSize size = isMainThread() ? ImageFile::sizeOf(bytes) : QSize(0, 0);
    if (qint64(size.width()) * size.height() > photo) {
        decodeInBackground(bytes, {digest, size});
        return true;
    }
    const ImageFile content = ImageFile::decode(bytes, programSize());
    if (content.picture.isNull()) return false;
    setContent(content, digest);
    return true;
}

QSize HYImageVideoSource::programSize() const {
    const auto owner = show();
    return owner ? owner->videoSize() : QSize();
}

// A photo takes half a second, and the operator may drop dozens during a show. They come one after the other, since the
// program needs the processors.
void HYImageVideoSource::decodeInBackground(const QByteArray& bytes, const Awaited& awaited) {
    static const Queue photos(QStringLiteral("velaCast:Photos"), Queue::Serial, Queue::Quality::Utility);
    {
        std::lock_guard lock(mutex_);
        awaited_ = awaited;
    }
    photos.async([weak = weakOf(this), bytes, digest = awaited.digest, program = programSize()] {
        if (weak.expired()) return;
        const ImageFile content = ImageFile::decode(bytes, program);
        Queue::main().async([=] {
            const auto self = weak.lock();
            if (self && !self->isCleanedUp()) self->takeAwaited(content, digest);
        });
    });
}

void HYImageVideoSource::takeAwaited(const ImageFile& content, size_t digest) {
    {
        std::lock_guard lock(mutex_);
        if (awaited_.digest != digest) return;
        awaited_ = {};
    }
    if (!content.picture.isNull()) setContent(content, digest);
}

void HYImageVideoSource::setImage(const QImage& picture) {
    if (picture.cacheKey() != image().cacheKey()) setContent({picture}, std::nullopt);
}

void HYImageVideoSource::setContent(const ImageFile& content, std::optional<size_t> digest) {
    VideoFrameRef frame = frameOf(content);
    {
        std::lock_guard lock(mutex_);
        fileDigest_ = digest;
        stillFrame_.swap(frame);
        size_ = content.size;
        room_ = content.room;
        animationBytes_ = content.animation;
        restartAnimation();
    }
    image_ = content.picture;
    handOnCurrentFrame(true);
    onMainQueue([this] { updateQuicklookInformation(); });
}

QSize HYImageVideoSource::expectedVideoFrameSize() const {
    const bool isAwaited = isMissing();
    std::lock_guard lock(mutex_);
    return isAwaited ? awaited_.size : size_;
}

bool HYImageVideoSource::bringFirstPicture() {
    return isMissing() ? expectedVideoFrameSize().isEmpty() : HYFileReferenceSource::bringFirstPicture();
}

// ---- Frames

void HYImageVideoSource::didActivate() {
    HYFileReferenceSource::didActivate();
    setIsPlaying(true);
}

void HYImageVideoSource::didDeactivate() {
    setIsPlaying(false);
    handOnCurrentFrame(false); // the next time begins with the first frame
    HYFileReferenceSource::didDeactivate();
}

void HYImageVideoSource::setIsPlaying(bool isPlaying) {
    std::lock_guard lock(mutex_);
    isPlaying_ = isPlaying;
    restartAnimation();
}

void HYImageVideoSource::restartAnimation() {
    animation_ = isPlaying_ && !animationBytes_.isEmpty() ? ImageAnimation::start(animationBytes_) : nullptr;
}

bool HYImageVideoSource::animationIsRunning() const {
    std::lock_guard lock(mutex_);
    return bool(animation_);
}

void HYImageVideoSource::handOnCurrentFrame(bool evenIfSame) {
    std::lock_guard order(handOnMutex_);
    VideoFrameRef frame;
    {
        std::lock_guard lock(mutex_);
        if (animation_) frame = animation_->frame();
        if (!frame) frame = stillFrame_;
        if (std::exchange(handedOn_, frame) == frame && !evenIfSame) return;
    }
    setVideoFrameAndApplyFilter(frame);
}

void HYImageVideoSource::cycleWithLayerTime(double time, double frameDuration) {
    const bool mustFilter = filtersNeedRendering();
    if ((mustFilter || animationIsRunning()) && advanceLastRenderTime(time)) handOnCurrentFrame(mustFilter);
    HYFileReferenceSource::cycleWithLayerTime(time, frameDuration);
}

// ---- For lists

QIcon HYImageVideoSource::defaultLayerSettingIcon() const {
    return imageNamed(QStringLiteral("ImageSourceIcon"));
}

void HYImageVideoSource::updateQuicklookInformation() {
    layerSettingIcon = defaultLayerSettingIcon();
    if (isMissing()) return;
    const QIcon icon = imageOfPicture(image(), image().size());
    bigPreviewIcon = icon;
    sourceRepositoryIcon = icon;
}

QString HYImageVideoSource::summaryLine() const {
    return QStringLiteral("Image. ") +
           HYMovieUtilities::sharedUtilities().displayValueForSize(expectedVideoFrameSize());
}

QStringList HYImageVideoSource::keyPathsAffecting(const QString& key) const {
    const QStringList paths = HYFileReferenceSource::keyPathsAffecting(key);
    return key == u"summaryLine" ? paths + QStringList{"image"} : paths;
}

QString HYImageVideoSource::fileSizeDescriptionString() const {
    const auto file = fileReference();
    const qint64 size = file ? file->fileSize() : 0;
    return size < 1 ? QString()
                    : QStringLiteral("Size:\u2008") + HYMovieUtilities::sharedUtilities().displayValueForFileSize(size);
}

} // namespace vela
