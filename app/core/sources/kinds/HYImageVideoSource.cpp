#include "app/core/sources/kinds/HYImageVideoSource.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/core/rendering/ReducedFrame.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/kinds/ImageFile.h"
#include "app/core/sources/kinds/PictureWork.h"
#include "platform/data/Files.h"
#include "platform/graphics/PictureFile.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainTurn.h"
#include "platform/ui/Images.h"

#include <QCryptographicHash>

namespace vela {

namespace {

VideoFrameRef frameOf(const ImageFile& file) {
    if (file.picture.isNull()) return nullptr;
    if (file.size == file.picture.size()) return std::make_shared<NMNSImageFrame>(file.picture);
    return std::make_shared<ReducedFrame>(PixelBuffer::fromImage(file.picture), file.size);
}

// What a drawing reaches beyond its show that names other files. It is known by its name and content.
Reach reachOf(const QByteArray& picture, const QString& name) {
    if (!namesOtherFiles(picture)) return Reach::harmless();
    const QByteArray digest = QCryptographicHash::hash(picture, QCryptographicHash::Sha256).toHex().left(16);
    return {QStringLiteral("Show other files in a drawing"),
            QStringLiteral("\"%1\" (%2)").arg(name, QString::fromLatin1(digest))};
}

constexpr qint64 largestFile = qint64(1) << 30;
constexpr int iconSide = 512; // pixels; lists draw it again and again

} // namespace

// Where a file comes from, and for what it is read. It belongs to the thread that reads it, which keeps no show alive.
struct HYImageVideoSource::Origin {
    QString path, name;
    bool wasChosenHere;
    QSize program;
    Weak<Show> show;
    Weak<HYFileReference> file;

    bool holdsBack(const Reach& reach) const {
        wasChosenHere ? reach.wasEntered(show.lock()) : reach.wasRead(show.lock());
        return !wasChosenHere && reach.isHeldBack(show.lock());
    }
    // It could be found, but not be read. It will be looked for again.
    void fileHasGone() const {
        Queue::main().async([weak = file] {
            if (const auto file = weak.lock(); file && file->canBeOpened()) file->fileStatus = HYFileStatusMissing;
        });
    }
};

// All that is shown of a file, so that the main thread has nothing left to do.
struct HYImageVideoSource::Content {
    explicit Content(const ImageFile& file) : file(file) {}

    ImageFile file;
    VideoFrameRef frame = frameOf(file);
    Reach reach;
    bool isHeldBack = false; // then there is no picture
    bool rests = false;      // it is only a small one, for as long as nobody shows the source
};

// What is known of the file that the source shows. Another file gets another one, and what was under way for this one
// comes to nothing.
struct HYImageVideoSource::Loads {
    // From any thread; nothing for the bytes that were read last. A file that has only moved is not decoded again.
    std::optional<Content> read(const Origin& origin) {
        const auto file = readFile(origin.path, largestFile);
        const bool isThere = file || file.error().code() == EFBIG || file.error().code() == EISDIR;
        if (!isThere) {
            origin.fileHasGone();
            return std::nullopt;
        }
        const QByteArray bytes = file.valueOr({});
        const Reach reach = reachOf(bytes, origin.name);
        const bool isHeldBack = origin.holdsBack(reach);
        const size_t found = qHash(bytes, isHeldBack) | 1;
        if (digest.exchange(found) == found) return std::nullopt;
        Content content(isHeldBack ? ImageFile() : ImageFile::decode(bytes, origin.program));
        content.reach = reach;
        content.isHeldBack = isHeldBack;
        return content;
    }

    std::atomic<size_t> digest = 0; // until something was read
    uint64_t last = 0, shown = 0;   // their numbers, as they may end in another order
    int underWay = 0;
    std::shared_ptr<PictureWork> work; // of the last one
};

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
    forgetLoads();
    HYFileReferenceSource::setup();
    nameFallback = QStringLiteral("Image Source");
    reachObservation_ = Reach::observe(this, [this](const QList<Reach>&) {
        if (isMissing()) loadImageFromFileReference();
    });
    // A photo with fewer pixels than its file may now have too few.
    if (const auto owner = show())
        sizeObservation_ = NotificationCenter::shared().observe(
            this, HYDocumentVideoSizeDidChangeNotification, owner.get(), [this](Notification&) {
                std::unique_lock lock(mutex_);
                if (rests_) return; // it is read for that size when somebody shows it
                lock.unlock();
                const QSize size = image().size();
                if (size == expectedVideoFrameSize() || size.expandedTo(programSize()) == size) return;
                forgetLoads();
                loadImageFromFileReference();
            });
}

Result<void> HYImageVideoSource::setupWithProperties(const QVariantMap& properties) {
    if (auto done = HYFileReferenceSource::setupWithProperties(properties); !done) return done;
    if (!fileReference()) return restoreError(QStringLiteral("The image source names no file."));
    return {};
}

QVariantMap HYImageVideoSource::dictionaryRepresentation() const {
    std::unique_lock lock(mutex_);
    const Reach reach = reach_;
    lock.unlock();
    reach.wasStored(show());
    return HYFileReferenceSource::dictionaryRepresentation();
}

// ---- The image

void HYImageVideoSource::fileReferenceDidChange() {
    HYFileReferenceSource::fileReferenceDidChange();
    urlObservation_.reset();
    statusObservation_.reset();
    forgetLoads();
    troubles->withdraw("picture");
    const auto file = fileReference();
    if (!file) return;
    urlObservation_ = file->fileURL.observe(this, [this](const QUrl&) { loadImageFromFileReference(); });
    statusObservation_ = file->fileStatus.observe(
        this, [this](HYFileStatus) { loadImageFromFileReference(); }, Initial | New);
}

void HYImageVideoSource::forgetLoads() {
    std::lock_guard lock(mutex_);
    loads_ = std::make_shared<Loads>();
}

std::optional<HYImageVideoSource::Origin> HYImageVideoSource::origin() const {
    const auto file = fileReference();
    if (!file || !file->canBeOpened()) return {};
    return Origin{file->fileURL().toLocalFile(), file->filename(), file->wasChosenHere, programSize(), show(), file};
}

bool HYImageVideoSource::loadImageFromFileReference() {
    const auto file = fileReference();
    isKnown_ = !file || file->fileStatus() != HYFileStatusSilent;
    const auto found = origin();
    if (!found) return false;
    const Origin& origin = *found;
    const bool isFar = isFarFile(origin.path), isFirst = isMissing();
    // The size, and what a drawing reaches that may show other files: those can be photos, too.
    const auto look = [origin] {
        const QSize size = ImageFile::sizeOf(origin.path);
        const Reach reach =
            size.isEmpty() ? reachOf(readFile(origin.path, largestFile).valueOr({}), origin.name) : Reach();
        return std::pair(size, origin.holdsBack(reach) ? Reach() : reach);
    };
    const std::pair unknown(QSize(0, 0), Reach());
    const auto [size, reach] = isFar ? unknown : lookAtFile(origin.path, briefPatience, look).value_or(unknown);
    // Of a folder of pictures that are added together, the main thread decodes only the first.
    const bool isOneOfMany = !size.isEmpty() && MainTurn::isLong();
    const bool comesLater = isFar || isOneOfMany || ImageFile::isPhoto(size) || !reach.target.isEmpty();

    std::unique_lock lock(mutex_);
    if (!comesLater && !rests_) {
        const auto loads = loads_;
        const uint64_t load = ++loads->last;
        lock.unlock();
        const auto read = [loads, origin] { return loads->read(origin); };
        const auto content = lookAtFile(origin.path, briefPatience, read).value_or(std::nullopt);
        return !content || take(*content, load);
    }
    if (isFirst) size_ = size;
    if (!reach.target.isEmpty()) reach_ = reach; // the show may be saved before the drawing is there
    readLater(origin);
    lock.unlock();
    if (isFirst && size.isEmpty()) isKnown_ = false;
    return true;
}

void HYImageVideoSource::readLater(const Origin& origin) {
    const auto loads = loads_;
    if (isPlaying_ && rests_) loads->digest = 0; // these bytes are known, but their picture has gone
    const uint64_t load = ++loads->last;
    ++loads->underWay;
    loads->work = PictureWork::begin(origin.path, [weak = weakOf(this), origin, wanted = std::weak_ptr(loads), load] {
        const auto loads = wanted.lock();
        if (!loads) return; // the source wants another file or size by now
        const auto content = loads->read(origin);
        Queue::main().async([=] {
            const auto self = weak.lock();
            if (!self || self->isCleanedUp()) return;
            {
                std::lock_guard lock(self->mutex_);
                --loads->underWay;
                if (self->loads_ != loads) return;
            }
            if (content) self->take(*content, load);
            self->isKnown_ = true;
        });
    });
    if (isPlaying_) loads->work->hurry();
}

bool HYImageVideoSource::take(const Content& content, uint64_t load) {
    const bool isBroken = content.file.picture.isNull();
    troubles->tell("picture", {.text = content.isHeldBack ? "It shows other files, which you have not allowed."
                                       : isBroken         ? "It can't be read as a picture."
                                                          : "",
                               .weight = Trouble::Weight::Error});
    // The user was asked about the show when it was opened, which may have been before.
    if (content.isHeldBack)
        Queue::main().async([show = show()] { NotificationCenter::shared().post(ReachWasRefused, show.get()); });
    if (isBroken) return false;
    {
        std::lock_guard lock(mutex_);
        if (load < loads_->shown) return true;
        loads_->shown = load;
    }
    setContent(content);
    return true;
}

QSize HYImageVideoSource::programSize() const {
    const auto owner = show();
    return owner ? owner->videoSize() : QSize();
}

void HYImageVideoSource::setImage(const QImage& picture) {
    if (picture.cacheKey() == image().cacheKey()) return;
    forgetLoads();
    setContent(Content({picture}));
}

void HYImageVideoSource::setContent(const Content& content) {
    VideoFrameRef frame = content.frame;
    {
        std::lock_guard lock(mutex_);
        if (content.rests && (isPlaying_ || !animationBytes_.isEmpty())) return;
        rests_ = content.rests;
        stillFrame_.swap(frame);
        size_ = content.file.size;
        room_ = content.file.room;
        reach_ = content.reach;
        animationBytes_ = content.file.animation;
        restartAnimation();
    }
    image_ = content.file.picture;
    handOnCurrentFrame();
    onMainQueue([this] { updateQuicklookInformation(); });
}

// Hundreds of photos would take all memory. While it is short, one that nobody shows keeps no more than this.
void HYImageVideoSource::restWith(const QImage& small) {
    if (!ImageFile::isRoomTaken() || !origin()) return;
    std::unique_lock lock(mutex_);
    Content content(ImageFile{small, {}, size_});
    content.reach = reach_;
    lock.unlock();
    content.rests = true;
    setContent(content);
}

QSize HYImageVideoSource::expectedVideoFrameSize() const {
    std::lock_guard lock(mutex_);
    return size_;
}

bool HYImageVideoSource::bringFirstPicture() {
    const bool hasNone = isMissing();
    {
        std::lock_guard lock(mutex_);
        if ((hasNone || rests_) && loads_->underWay > 0) {
            loads_->work->hurry();
            return false;
        }
    }
    return hasNone || HYFileReferenceSource::bringFirstPicture();
}

// ---- Frames

void HYImageVideoSource::didActivate() {
    HYFileReferenceSource::didActivate();
    setIsPlaying(true);
}

void HYImageVideoSource::didDeactivate() {
    setIsPlaying(false);
    handOnCurrentFrame(); // the next time begins with the first frame
    HYFileReferenceSource::didDeactivate();
    if (ImageFile::isRoomTaken()) onMainQueue([this] { updateQuicklookInformation(); }); // then it may rest
}

void HYImageVideoSource::setIsPlaying(bool isPlaying) {
    const auto origin = this->origin();
    std::lock_guard lock(mutex_);
    isPlaying_ = isPlaying;
    if (isPlaying && loads_->work) loads_->work->hurry();
    if (isPlaying && rests_ && origin) readLater(*origin);
    restartAnimation();
}

void HYImageVideoSource::restartAnimation() {
    animation_ = isPlaying_ && !animationBytes_.isEmpty() ? ImageAnimation::start(animationBytes_) : nullptr;
}

bool HYImageVideoSource::animationIsRunning() const {
    std::lock_guard lock(mutex_);
    return bool(animation_);
}

void HYImageVideoSource::handOnCurrentFrame() {
    std::lock_guard order(handOnMutex_);
    VideoFrameRef frame;
    {
        std::lock_guard lock(mutex_);
        if (animation_) frame = animation_->frame();
        if (!frame) frame = stillFrame_;
        if (std::exchange(handedOn_, frame) == frame) return;
    }
    setVideoFrameAndApplyFilter(frame);
}

void HYImageVideoSource::cycleWithLayerTime(double time, double frameDuration) {
    if (animationIsRunning() && advanceLastRenderTime(time)) handOnCurrentFrame();
    HYFileReferenceSource::cycleWithLayerTime(time, frameDuration);
}

// ---- For lists

QIcon HYImageVideoSource::defaultLayerSettingIcon() const {
    return imageNamed(QStringLiteral("ImageSourceIcon"));
}

void HYImageVideoSource::updateQuicklookInformation() {
    layerSettingIcon = defaultLayerSettingIcon();
    if (isMissing()) return;
    const QImage picture = image();
    if (std::max(picture.width(), picture.height()) <= iconSide) return showIcon(picture);
    Queue::global(Queue::Quality::Utility).async([weak = weakOf(this), picture] {
        const QImage icon = picture.scaled(iconSide, iconSide, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        Queue::main().async([weak, picture, icon] {
            const auto self = weak.lock();
            if (!self || self->isCleanedUp() || self->image().cacheKey() != picture.cacheKey()) return;
            self->showIcon(icon);
            self->restWith(icon);
        });
    });
}

void HYImageVideoSource::showIcon(const QImage& picture) {
    const QIcon icon = imageOfPicture(picture, picture.size());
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

} // namespace vela
