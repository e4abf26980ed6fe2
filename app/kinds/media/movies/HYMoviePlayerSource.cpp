#include "app/kinds/media/movies/HYMoviePlayerSource.h"

#include "app/base/files/HYFileReference.h"
#include "app/base/files/HYMovieUtilities.h"
#include "app/base/keys/HYMediaCommand.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/sources/SourceKind.h"
#include "app/kinds/media/movies/MoviePlayback.h"
#include "app/kinds/media/movies/MovieThumbnail.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/Images.h"

#include <QFileInfo>

namespace vela {

namespace {

using Command = HYMediaCommand;

constexpr uint32_t samplesAhead = 24576; // half a second, for a machine that is busy or starts another program
constexpr double windingStep = 10;       // s
constexpr Seconds retryDelay(1), watchInterval(1);
constexpr uint64_t unheard = UINT64_MAX; // the generation of a playback that has still to be taken

const bool added =
    addSourceKind<HYMoviePlayerSource>("HYMoviePlayerSource", "com.nemba.velaCast.sources.moviePlayerSource",
                                       SourceTemplateRecord{.fileTypes = &HYMoviePlayerSource::supportedUTITypes,
                                                            .fileOrder = 0,
                                                            .makeWithFile = &HYMoviePlayerSource::withFileReference});

bool isHeardOn(HYRenderingTarget target) {
    return target == HYRenderingTargetProgram || target == HYRenderingTargetEmbedded;
}

bool isUsable(const TimeRange& range) {
    return range.start.isNumeric() && range.start >= MediaTime::zero() && range.duration.isValid() &&
           range.duration.epoch == 0 && range.duration >= MediaTime::zero();
}

} // namespace

const Fields HYMoviePlayerSource::fields{};

HYMoviePlayerSource::HYMoviePlayerSource(const Ref<Show>& show)
    : HYFileReferenceSource(show),
      movieQueue_(QStringLiteral("movieQueue"), Queue::Serial, Queue::Quality::UserInitiated) {}

HYMoviePlayerSource::~HYMoviePlayerSource() = default;

Ref<HYMoviePlayerSource> HYMoviePlayerSource::withFileReference(const Ref<Show>& show,
                                                                const Ref<HYFileReference>& file) {
    const auto source = make<HYMoviePlayerSource>(show);
    source->setupWithFileReference(file);
    return source;
}

QStringList HYMoviePlayerSource::supportedUTITypes() {
    return {QStringLiteral("public.audiovisual-content")};
}

void HYMoviePlayerSource::setup() {
    HYFileReferenceSource::setup();
    observations_.push_back(observe(this, "playbackMode", New | Old, [this](const Change& change) {
        std::lock_guard lock(mutex_);
        const bool leavesResume = change.old<HYMoviePlaybackMode>() == HYMoviePlaybackModeResume &&
                                  playbackMode() != HYMoviePlaybackModeResume;
        if (leavesResume && isPaused()) active() ? setPaused(false) : stopPlaybackWithRestart(false);
    }));
    observations_.push_back(playbackRange.observe(this, [this](const TimeRange&) {
        std::lock_guard lock(mutex_);
        if (playback_) playback_->setRange(rangeToRead());
    }));
    observations_.push_back(playbackTime_.observe(this, [this](const MediaTime&) {
        if (const auto delegate = controlDelegate()) delegate->playbackTimeDidChange(*this);
    }));
    for (const auto* state : {&isPaused, &hasEnded})
        observations_.push_back(state->observe(this, [this](bool) {
            if (const auto delegate = controlDelegate()) delegate->availableMediaControlsDidChange(*this);
        }));
}

void HYMoviePlayerSource::cleanup() {
    HYFileReferenceSource::cleanup();
    std::lock_guard lock(mutex_);
    stopPlaybackWithRestart(false);
}

// ---- The file

void HYMoviePlayerSource::fileReferenceDidChange() {
    HYFileReferenceSource::fileReferenceDidChange();
    const auto file = fileReference();
    const QString path = file ? file->pathToRead(patience()) : QString();
    const auto open = [path] { return Asset::open(path).valueOr(nullptr); };
    const auto late = [weak = weakOf(this), file](const AssetRef& asset) {
        const auto self = weak.lock();
        if (self && self->fileReference() == file && !self->isCleanedUp()) self->takeAsset(asset);
    };
    takeAsset(file ? lookAtFile(path, patience(), open, late).value_or(nullptr) : nullptr);
}

void HYMoviePlayerSource::takeAsset(const AssetRef& asset) {
    const auto file = fileReference();
    const AssetTrack* video = asset ? asset->firstTrack(MediaType::Video) : nullptr;
    const TimeRange whole{MediaTime::zero(), asset ? asset->duration() : MediaTime::zero()};
    // The range that was saved counts again when the file is back.
    const bool wasMissing = file && file == missingFile_.lock();
    missingFile_ = asset ? nullptr : file;
    naturalSize_ = video ? video->uprightSize() : QSize(0, 0);
    nominalFrameRate = video ? video->nominalFrameRate : 0;
    hasVideo_ = video != nullptr;
    hasAudio_ = asset && asset->firstTrack(MediaType::Audio);
    assetTimeRange = whole;
    if (!wasMissing || playbackRange().duration == MediaTime::zero()) playbackRange = whole;
    const QImage artwork = asset && !video ? asset->artwork() : QImage();

    std::lock_guard lock(mutex_);
    cover_ = artwork.isNull() ? nullptr : std::make_shared<NMNSImageFrame>(artwork);
    seekTime_ = {};
    hasFailed_ = false;
    setVideoFrameAndApplyFilter(cover_);
    stopPlaybackWithRestart(active());
}

MediaTime HYMoviePlayerSource::expectedFrameRate() const {
    const auto frame = unfilteredVideoFrame();
    const MediaTime duration = frame ? frame->duration() : MediaTime();
    return duration.isNumeric() && duration > MediaTime::zero() ? duration : MediaTime(1, 60);
}

QVariantMap HYMoviePlayerSource::data() const {
    const MediaTime duration = assetTimeRange().duration;
    return {{"mediaDuration", duration.isNumeric() ? duration.seconds() : 0.0}};
}

QString HYMoviePlayerSource::summaryLine() const {
    if (diskIsSilent) return QStringLiteral("Its disk doesn't answer.");
    if (!hasVideo() && !hasAudio()) return {};
    const auto& utilities = HYMovieUtilities::sharedUtilities();
    QStringList parts{hasVideo() ? QStringLiteral("Movie") : QStringLiteral("Audio")};
    if (hasVideo()) parts.append(utilities.displayValueForSize(naturalSize_()));
    const MediaTime whole = assetTimeRange().duration, played = playbackRange().duration;
    const QString length = utilities.displayValueForDuration(whole);
    parts.append(played < whole ? QStringLiteral("%1 (orig. %2)").arg(utilities.displayValueForDuration(played), length)
                                : length);
    if (nominalFrameRate() != 0) parts.append(QStringLiteral("%1 FPS").arg(nominalFrameRate(), 0, 'f', 2));
    parts.removeAll(QString());
    return parts.join(QStringLiteral(". "));
}

QString HYMoviePlayerSource::fileSizeDescriptionString() const {
    const auto file = fileReference();
    const qint64 size = file ? file->fileSize() : 0;
    if (size <= 0) return {};
    return QStringLiteral("Size:\u2008") + HYMovieUtilities::sharedUtilities().displayValueForFileSize(size);
}

QStringList HYMoviePlayerSource::keyPathsAffecting(const QString& key) const {
    const QStringList paths = HYFileReferenceSource::keyPathsAffecting(key);
    return key == u"summaryLine" ? paths + QStringList{"playbackRange", "assetTimeRange", "diskIsSilent"} : paths;
}

// Thumbnails are made one at a time and behind all else: a show may open with many films.
void HYMoviePlayerSource::updateQuicklookInformation() {
    static const auto* queue = new Queue(QStringLiteral("movieThumbnails"), Queue::Serial, Queue::Quality::Utility);
    const auto file = fileReference();
    if (!file) return;
    queue->async([weak = weakOf(this), file] {
        if (weak.expired()) return;
        const auto show = [weak, file](const QImage& picture) {
            const auto self = weak.lock();
            if (self && self->fileReference() == file && !picture.isNull())
                self->sourceRepositoryIcon = imageOfPicture(picture, picture.size());
        };
        fetchMovieThumbnail(file->fileURL().toLocalFile(), show);
    });
}

QIcon HYMoviePlayerSource::defaultLayerSettingIcon() const {
    return imageTintedWithColor(imageNamed(QStringLiteral("MovieSourceIcon")), iconColor());
}

// ---- Saving and undo

Result<void> HYMoviePlayerSource::setupWithProperties(const QVariantMap& properties) {
    if (auto done = HYFileReferenceSource::setupWithProperties(properties); !done) return done;
    if (const auto mode = integerValue(properties["playbackMode"]))
        playbackMode = HYMoviePlaybackMode(*mode);
    else if (boolValue(properties["playbackShouldLoop"]).value_or(false))
        playbackMode = HYMoviePlaybackModeLoop;
    if (const auto stored = mapValue(properties["playbackRange"]))
        if (const TimeRange range = TimeRange::fromDictionary(*stored); isUsable(range)) playbackRange = range;
    return {};
}

QVariantMap HYMoviePlayerSource::dictionaryRepresentation() const {
    QVariantMap dictionary = HYFileReferenceSource::dictionaryRepresentation();
    dictionary["playbackMode"] = qint64(playbackMode());
    // The empty range of a file that is missing would keep it from playing when it is back.
    if (const TimeRange range = playbackRange; isUsable(range) && range.duration != MediaTime::zero())
        dictionary["playbackRange"] = range.toDictionary();
    return dictionary;
}

QMap<QString, QString> HYMoviePlayerSource::undoablePropertiesAndActionNames() const {
    auto names = HYFileReferenceSource::undoablePropertiesAndActionNames();
    names.insert({{"playbackMode", "UndoActionMovieSourcePlaybackMode"},
                  {"gain", "UndoActionMovieSourceGain"},
                  {"gainActive", "UndoActionMovieSourceGainActive"}});
    return names;
}

// ---- Starting and stopping

void HYMoviePlayerSource::activateForRenderingTarget(HYRenderingTarget target) {
    HYFileReferenceSource::activateForRenderingTarget(target);
    followTarget();
}

void HYMoviePlayerSource::deactivateForRenderingTarget(HYRenderingTarget target) {
    HYFileReferenceSource::deactivateForRenderingTarget(target);
    followTarget();
}

void HYMoviePlayerSource::activateForEmbeddedRenderingTarget(HYRenderingTarget target,
                                                             const Ref<HYAudioSubgraph>& audioSubgraph) {
    setSubgraph(audioSubgraph);
    activateForRenderingTarget(target);
}

// The base has switched the sources that this one uses by now, which may be films that use it in turn.
void HYMoviePlayerSource::followTarget() {
    std::lock_guard lock(mutex_);
    const HYRenderingTarget now = renderingTarget(), before = std::exchange(followedTarget_, now);
    if (now == before) return;
    shouldPauseAfterNextFrame_ = false;
    const bool isCued = now == HYRenderingTargetProgram && isPaused() && playback_;
    // Only what was heard can play on: a playback for the preview has no sound.
    if (playbackMode() == HYMoviePlaybackModeResume && playback_ && movieRemainingTime() > 0) {
        if (isCued && !seekTime_.isValid()) return setPaused(false);
        if (!isCued && (before == HYRenderingTargetProgram || isPaused())) return setPaused(true);
    }
    if (!isCued)
        setVideoFrameAndApplyFilter(cover_);
    else if (!seekTime_.isValid())
        seekTime_ = playbackTime() + MediaTime(1, 600); // what rounding took, or the picture before would come
    stopPlaybackWithRestart(now != HYRenderingTargetNone);
}

// The picture stays until the new start has one.
void HYMoviePlayerSource::stopPlaybackWithRestart(bool restart) {
    const uint64_t generation = ++generation_;
    if (isPaused()) isPaused = false;
    if (restart && hasEnded()) hasEnded = false;
    if (restart) movieRemainingTime = -1;
    const HYRenderingTarget target = renderingTarget();
    const bool seeks = restart && target != HYRenderingTargetNone && seekTime_.isValid();
    const MediaTime seek = seeks ? std::exchange(seekTime_, {}) : MediaTime::zero();
    movieQueue_.async([self = refOf(this), over = std::move(playback_), restart, generation, target, seek]() mutable {
        if (target != HYRenderingTargetEmbedded && self->subgraph()) self->disconnectFromMixer();
        Queue::global().async([over = std::move(over)] {}); // closing its file may hang
        std::unique_lock lock(self->soundMutex_);
        self->heardGeneration_ = generation;
        self->soundDidStop();
        lock.unlock();
        if (restart) self->startPlayback(generation, target, seek);
        self->updateCue();
    });
}

// ---- Ready for the program

bool HYMoviePlayerSource::canBeCued() const {
    constexpr int mostPixels = 1920 * 1200; // larger pictures take much memory
    const QSize size = naturalSize_();
    return hasVideo() && size.width() * size.height() <= mostPixels;
}

void HYMoviePlayerSource::setIsCued(bool isCued) {
    isCued_ = isCued;
    movieQueue_.async([self = refOf(this)] { self->updateCue(); });
}

void HYMoviePlayerSource::updateCue() {
    requireCurrent(movieQueue_);
    const auto release = [this] { Queue::global().async([over = std::exchange(cue_, nullptr)] {}); };
    const auto file = fileReference();
    if (!isCued_ || !file || isCleanedUp() || renderingTarget() == HYRenderingTargetProgram) return release();
    const Cue wanted{
        file->fileURL().toLocalFile(), rangeToRead(), std::make_shared<std::atomic<uint64_t>>(unheard), {}};
    if (cue_ && cue_->path == wanted.path && cue_->range == wanted.range) return;
    release();
    cue_ = std::make_shared<Cue>(wanted);
    open(HYRenderingTargetProgram, MediaTime::zero(), cue_->heardAs,
         [queue = movieQueue_, weak = std::weak_ptr(cue_)](const Opened& opened) {
             queue.async([weak, playback = opened.valueOr(nullptr)] {
                 if (const auto cue = weak.lock()) cue->playback = playback;
             });
         });
}

bool HYMoviePlayerSource::playCue(uint64_t generation) {
    requireCurrent(movieQueue_);
    const auto cue = std::exchange(cue_, nullptr);
    const auto file = fileReference();
    if (!cue || !cue->playback || cue->path != file->fileURL().toLocalFile() || cue->range != rangeToRead())
        return false;
    *cue->heardAs = generation;
    playbackDidOpen(cue->playback, generation);
    return true;
}

// ---- Starting

void HYMoviePlayerSource::startPlayback(uint64_t generation, HYRenderingTarget target, const MediaTime& seek) {
    requireCurrent(movieQueue_);
    const auto file = fileReference();
    if (std::lock_guard lock(mutex_); generation != generation_ || !file || target == HYRenderingTargetNone) return;
    if (!isHeardOn(target) && !hasVideo()) return;
    if (target == HYRenderingTargetProgram && hasAudio()) connectToMixer();
    if (target == HYRenderingTargetProgram && seek == MediaTime::zero() && playCue(generation)) return;
    open(target, seek, std::make_shared<std::atomic<uint64_t>>(generation),
         [self = refOf(this), generation](const Opened& opened) { self->playbackDidOpen(opened, generation); });
}

void HYMoviePlayerSource::open(HYRenderingTarget target, const MediaTime& seek,
                               const std::shared_ptr<std::atomic<uint64_t>>& heardAs,
                               std::function<void(const Opened&)> done) {
    const auto file = fileReference();
    MoviePlayback::Film film{[file] { return file->pathToRead(playingPatience); }, rangeToRead(), seek};
    film.isJoined = target == HYRenderingTargetEmbedded;
    const auto input = [weak = weakOf(this)] {
        const auto self = weak.lock();
        return self ? self->audioDelegates().value(0) : nullptr;
    };
    // What a playback that has been stopped still brings is not heard.
    const auto during = [weak = weakOf(this), heardAs](const std::function<void(HYMoviePlayerSource&)>& block) {
        const auto self = weak.lock();
        if (!self) return;
        std::lock_guard lock(self->soundMutex_);
        if (*heardAs == self->heardGeneration_) block(*self);
    };
    const bool willHaveInput = *heardAs == unheard && audioEngine();
    if (isHeardOn(target) && hasAudio() && (input() || willHaveInput))
        film.sound = {
            .wantsMore =
                [input] {
                    const auto to = input();
                    return to && to->prefetchedAudioSamples() < samplesAhead &&
                           to->availablePrefetchAudioSampleSize() >= samplesAhead;
                },
            .take = [during](const SampleBufferRef& piece) { during([&](auto& self) { self.deliverAudio(piece); }); },
            .heard =
                [input](int64_t samples) {
                    const auto to = input();
                    return to ? to->currentPlaybackTimeWithSampleReferenceCount(samples).seconds() : INFINITY;
                },
            .end = [during] { during([](auto& self) { self.soundDidEnd(); }); }};
    const Queue reading(QStringLiteral("movieReading"), Queue::Serial, Queue::Quality::UserInitiated);
    reading.async(
        [film = std::move(film), reading, done = std::move(done)] { done(MoviePlayback::open(film, reading)); });
}

void HYMoviePlayerSource::playbackDidOpen(const Opened& opened, uint64_t generation) {
    std::lock_guard lock(mutex_);
    if (generation != generation_) return;
    if (!opened) return playbackDidFail(opened.error());
    hasFailed_ = false;
    playback_ = *opened;
    playback_->setRange(rangeToRead());
    playback_->setLoops(loops());
    pauseSound(isPaused());
    if (const auto delegate = controlDelegate()) delegate->availableMediaControlsDidChange(*this);
}

// Some files are longer than they say.
TimeRange HYMoviePlayerSource::rangeToRead() const {
    const TimeRange range = playbackRange;
    if (!isUsable(range)) return {MediaTime::zero(), MediaTime::positiveInfinity()};
    return range.end() >= assetTimeRange().end() ? TimeRange{range.start, MediaTime::positiveInfinity()} : range;
}

bool HYMoviePlayerSource::loops() const {
    const HYMoviePlaybackMode mode = playbackMode;
    return mode == HYMoviePlaybackModeLoop ||
           (renderingTarget() == HYRenderingTargetPreview && mode != HYMoviePlaybackModeHoldLastFrame);
}

void HYMoviePlayerSource::stopOrRestart() {
    if (loops()) return stopPlaybackWithRestart(true);
    if (!hasEnded()) hasEnded = true;
    const HYMoviePlaybackMode mode = playbackMode;
    if (mode != HYMoviePlaybackModePlayOnce && mode != HYMoviePlaybackModeResume) return;
    stopPlaybackWithRestart(false);
    setVideoFrameAndApplyFilter(cover_);
    movieRemainingTime = 0;
    playbackTime_ = playbackDuration();
}

// A loop tries again and again, for a drive may come back; the log hears once of each outage.
void HYMoviePlayerSource::playbackDidFail(const Error& error) {
    if (error && !std::exchange(hasFailed_, true))
        velaLog(LogMovies, 1,
                QStringLiteral("ERROR: %1 has FAILED with %2. Will restart if looping is active.")
                    .arg(description(), error.localizedDescription()));
    if (!loops()) return stopOrRestart();
    stopPlaybackWithRestart(false);
    movieQueue_.after(retryDelay, [weak = weakOf(this), generation = generation_] {
        const auto self = weak.lock();
        if (!self) return;
        std::lock_guard lock(self->mutex_);
        if (generation == self->generation_) self->stopPlaybackWithRestart(true);
    });
}

// ---- A disk that does not answer

void HYMoviePlayerSource::didActivate() {
    HYFileReferenceSource::didActivate();
    movieQueue_.async([self = refOf(this)] {
        self->watch_ = Timer(self->movieQueue_, watchInterval, [weak = weakOf(self.get())] {
            if (const auto source = weak.lock()) source->checkDisk();
        });
    });
}

// Who takes the film off air still wants to know when it can be shown again.
void HYMoviePlayerSource::checkDisk() {
    requireCurrent(movieQueue_);
    const auto file = fileReference();
    const bool isSilent = hangs() || (!isReadyToPlay() && file && isSilentFile(file->fileURL().toLocalFile()));
    if (std::exchange(knownSilence_, isSilent) != isSilent)
        onMainQueue([this, isSilent] {
            diskIsSilent = isSilent;
            hasWarning = isSilent;
        });
    if (isCleanedUp() || (!isSilent && !active())) watch_.cancel();
}

bool HYMoviePlayerSource::hangs() const {
    std::lock_guard lock(mutex_);
    return playback_ && playback_->hangs();
}

// ---- Playing

bool HYMoviePlayerSource::isReadyToPlay() const {
    std::lock_guard lock(mutex_);
    return playback_ != nullptr;
}

bool HYMoviePlayerSource::bringFirstPicture() {
    std::lock_guard lock(mutex_);
    if (playback_ && !unfilteredVideoFrame())
        if (const auto picture = playback_->firstPicture()) showPicture(*picture);
    return hasEnded() || hasFailed_ || HYFileReferenceSource::bringFirstPicture();
}

void HYMoviePlayerSource::showPicture(const SampleBuffer& picture) {
    const auto frame = std::make_shared<NMCoreVideoFrame>(picture.image);
    frame->setPresentationTimestamp(picture.presentationTime());
    frame->setDuration(picture.duration());
    setVideoFrameAndApplyFilter(frame);
}

void HYMoviePlayerSource::cycleWithLayerTime(double time, double frameDuration) {
    std::lock_guard lock(mutex_); // first: who comes second with the same time must find its picture
    if (!advanceLastRenderTime(time)) return;
    MoviePlayback::Step step;
    const bool plays = playback_ && !isPaused();
    if (plays) {
        playback_->setLoops(loops());
        step = playback_->advance(time, frameDuration);
    }
    if (step.picture) {
        showPicture(*step.picture);
    } else if (const auto frame = unfilteredVideoFrame(); frame && filtersNeedRendering()) {
        setVideoFrameAndApplyFilter(frame);
    }
    if (!plays) return;
    if (step.hasEnded) return step.error || step.isEmpty ? playbackDidFail(step.error) : stopOrRestart();

    const TimeRange range = playbackRange;
    const HYMoviePlaybackMode mode = playbackMode;
    const bool countsDown = (mode == HYMoviePlaybackModePlayOnce || mode == HYMoviePlaybackModeResume) &&
                            renderingTarget() != HYRenderingTargetPreview && range.end().isNumeric();
    // Never quite nothing, which tells that it has ended.
    movieRemainingTime = countsDown ? std::max(0.001, range.end().seconds() - step.fileTime) : -1;
    playbackTime_ = MediaTime::fromSeconds(std::max(0.0, step.fileTime - range.start.seconds()));
    if ((step.picture || !hasVideo()) && std::exchange(shouldPauseAfterNextFrame_, false)) setPaused(true);
}

void HYMoviePlayerSource::setPaused(bool paused) {
    if (paused == isPaused()) return;
    if (paused && playback_) playback_->pause();
    pauseSound(paused);
    isPaused = paused;
}

void HYMoviePlayerSource::pauseSound(bool paused) const {
    if (const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(subgraph())) input->setIsPaused(paused);
}

// ---- Media controls

void HYMoviePlayerSource::setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& delegate) {
    std::lock_guard lock(mutex_);
    controlDelegate_ = delegate;
}

Ref<HYMediaControllableDelegate> HYMoviePlayerSource::controlDelegate() const {
    std::lock_guard lock(mutex_);
    return controlDelegate_.lock();
}

quint64 HYMoviePlayerSource::supportedMediaControls() const {
    return Command::Play | Command::Pause | Command::Rewind | Command::FastForward | Command::SkipToStart |
           Command::SkipToEnd | Command::SeekToTime;
}

quint64 HYMoviePlayerSource::availableMediaControls() const {
    return supportedMediaControls() & ~quint64(isPlaying() ? Command::Play : Command::Pause);
}

bool HYMoviePlayerSource::activateMediaControls(quint64 controls, const QVariantMap& options) {
    std::lock_guard lock(mutex_);
    if (controls & Command::Play) {
        if (hasEnded() || (isPaused() && seekTime_.isValid())) stopPlaybackWithRestart(true);
        setPaused(false);
    } else if (controls & Command::Pause) {
        setPaused(true);
    } else if (controls & HYMediaCommand::PauseAfterNextFrame) {
        shouldPauseAfterNextFrame_ = true;
    } else if (controls & Command::SkipToStart) {
        seekTime_ = {};
        stopPlaybackWithRestart(true);
    } else if (controls & Command::SkipToEnd) {
        stopOrRestart();
    } else if (controls & (Command::Rewind | Command::FastForward)) {
        return seek(playbackTime().seconds() + (controls & Command::Rewind ? -windingStep : windingStep));
    } else if (!(controls & Command::SeekToTime)) {
        return false;
    }
    return !(controls & Command::SeekToTime) || seek(options.value("time"));
}

bool HYMoviePlayerSource::seek(const QVariant& seconds) {
    const auto wanted = doubleValue(seconds);
    if (!wanted || !std::isfinite(*wanted)) return false;
    const MediaTime length = playbackDuration();
    seekTime_ = MediaTime::fromSeconds(std::clamp(*wanted, 0.0, length.isNumeric() ? length.seconds() : 1e9), 1000);
    if (length.isNumeric()) seekTime_ = std::min(seekTime_, length);
    playbackTime_ = seekTime_; // so that winding twice in a row goes twice as far
    if (!isPaused() && active()) stopPlaybackWithRestart(true);
    return true;
}

} // namespace vela
