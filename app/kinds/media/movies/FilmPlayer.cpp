#include "app/kinds/media/movies/FilmPlayer.h"

#include "app/base/shell/events/Troubles.h"
#include "app/kinds/media/movies/FilmStates.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "platform/data/FileLooks.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

constexpr uint32_t samplesAhead = 24576; // half a second, for a machine that is busy or starts another program
constexpr Seconds retryDelay(1);
constexpr Seconds unmounting(0.5); // in which a desktop notices that a disk was pulled out; less than the delay

// Asks its disk, which may take a while.
bool isFileThere(const HYMoviePlayerSource& source) {
    const auto file = source.fileReference();
    return file && file->canBeOpened() && presenceOfFile(file->fileURL().toLocalFile()) == FilePresence::There;
}

// None when it can't be asked at once: no cut waits for a slow disk.
FileVersion versionSoon(const QString& path) {
    constexpr Seconds patience(0.05);
    if (!isFarFile(path)) return versionOf(path);
    const auto version = std::make_shared<FileVersion>();
    const Queue looking(QStringLiteral("fileVersion"));
    looking.async([version, path] { *version = versionOf(path); });
    return endsInTime(looking, patience) ? *version : std::nullopt;
}

} // namespace

FilmPlayer::FilmPlayer(HYMoviePlayerSource& source)
    : source_(source), state_(std::make_shared<IdleFilm>(*this, MediaTime::zero())) {}

FilmPlayer::~FilmPlayer() = default;

// ---- From state to state

void FilmPlayer::change(std::shared_ptr<FilmState> next) {
    letGo(std::move(std::exchange(state_, std::move(next))->playback_));
    if (source_.isPaused() != state_->isPaused()) source_.isPaused = state_->isPaused();
    if (source_.hasEnded() != state_->hasEnded()) source_.hasEnded = state_->hasEnded();
    // What is still to be heard of a playback that has made way stays silent.
    if (state_->isPaused() || state_->isOpen()) source_.pauseSound(state_->isPaused());
}

void FilmPlayer::letGo(std::shared_ptr<MoviePlayback> playback) {
    if (playback) Queue::global().async([over = std::move(playback)] {});
}

// The base has switched the sources that this one uses by now, which may be films that use it in turn.
void FilmPlayer::followTarget() {
    std::lock_guard lock(mutex_);
    const HYRenderingTarget now = source_.renderingTarget(), before = std::exchange(followedTarget_, now);
    if (now != before) tell(&FilmState::followTarget, before, now);
}

void FilmPlayer::begin(const MediaTime& place) {
    std::lock_guard lock(mutex_);
    if (source_.renderingTarget() == HYRenderingTargetNone)
        rest(place);
    else
        enter<PlayingFilm>(place);
}

void FilmPlayer::stop() {
    std::lock_guard lock(mutex_);
    rest(MediaTime::zero());
}

void FilmPlayer::rest(const MediaTime& place) {
    close();
    enter<IdleFilm>(place);
}

void FilmPlayer::skipToEnd() {
    std::lock_guard lock(mutex_);
    if (source_.playbackMode() == HYMoviePlaybackModeHoldLastFrame) return begin(source_.playbackDuration());
    end();
}

void FilmPlayer::end() {
    std::lock_guard lock(mutex_);
    if (source_.loops()) return begin();
    enter<EndedFilm>();
    if (source_.playbackMode() == HYMoviePlaybackModeHoldLastFrame) return;
    source_.showCover();
    source_.movieRemainingTime = 0;
    source_.playbackTime_ = source_.playbackDuration();
}

void FilmPlayer::tellFailure(const Error& error) {
    velaLog(LogMovies, 1,
            QStringLiteral("ERROR: %1 has FAILED with %2. Will restart if looping is active.")
                .arg(source_.description(), error.localizedDescription()));
    // The renderer does not wait for the answer. A file that is gone is told of by whoever looks after it.
    source_.movieQueue_.async([source = refOf(&source_), advice = error.localizedDescription()] {
        if (isFileThere(*source))
            source->troubles->tell("playback",
                                   {.text = "It can't be played.", .weight = Trouble::Weight::Error, .advice = advice});
    });
}

void FilmPlayer::fail(const Error& error) {
    if (error) tellFailure(error);
    const bool isCutOff = error && state_->isOpen();
    if (!source_.loops() && !isCutOff) return end();
    enter<RetriedFilm>();
    if (source_.loops()) return;
    // The audience keeps the last picture of a film whose disk was pulled out. One that is there, but broken, is over.
    source_.movieQueue_.after(unmounting, [this, weak = weakOf(&source_), start = start_] {
        const auto source = weak.lock();
        if (!source || !isFileThere(*source)) return;
        std::lock_guard lock(mutex_);
        if (start == start_) end();
    });
}

void FilmPlayer::cycle(double time, double frameDuration) {
    std::lock_guard lock(mutex_); // first: who comes second with the same time must find its picture
    if (source_.advanceLastRenderTime(time)) tell(&FilmState::cycle, time, frameDuration);
}

// ---- Opening

void FilmPlayer::open(const MediaTime& place) {
    source_.movieRemainingTime = -1;
    change({source_.renderingTarget(), place});
}

void FilmPlayer::close() {
    change(Start());
}

void FilmPlayer::change(const Start& start) {
    start_ = std::make_shared<const Start>(start);
    source_.movieQueue_.async([this, source = refOf(&source_), start = start_, target = source_.renderingTarget()] {
        if (target != HYRenderingTargetEmbedded && source->subgraph()) source->disconnectFromMixer();
        hear(start);
        follow(start);
        updateCue();
    });
}

void FilmPlayer::openLater() {
    source_.movieQueue_.after(retryDelay, [this, weak = weakOf(&source_), start = start_] {
        const auto source = weak.lock();
        if (!source) return;
        std::lock_guard lock(mutex_);
        if (start == start_) open(source_.loops() ? MediaTime::zero() : source_.playbackTime_());
    });
}

void FilmPlayer::follow(const StartRef& start) {
    requireCurrent(source_.movieQueue_);
    if (std::lock_guard lock(mutex_); start != start_) return;
    if (start->target == HYRenderingTargetNone || !source_.fileReference()) return;
    if (!isHeardOn(start->target) && !source_.hasVideo()) return;
    if (start->target == HYRenderingTargetProgram && source_.hasAudio()) source_.connectToMixer();
    if (start->target == HYRenderingTargetProgram && start->place == MediaTime::zero())
        if (const auto playback = takeCue()) return didOpen(playback, start);
    read(start, false, [this, source = refOf(&source_), start](const Opened& opened) { didOpen(opened, start); });
}

void FilmPlayer::didOpen(const Opened& opened, const StartRef& start) {
    std::lock_guard lock(mutex_);
    if (start != start_) return;
    if (!opened) return tell(&FilmState::didFail, opened.error());
    source_.troubles->withdraw("playback");
    (*opened)->setRange(source_.rangeToRead());
    (*opened)->setLoops(source_.loops());
    tell(&FilmState::didOpen, *opened);
    source_.pauseSound(state_->isPaused());
    if (const auto delegate = source_.controlDelegate()) delegate->availableMediaControlsDidChange(source_);
}

// What a playback that has been stopped still brings is void.
void FilmPlayer::hear(const StartRef& start) {
    std::lock_guard lock(soundMutex_);
    heard_ = start;
    source_.soundDidStop();
}

void FilmPlayer::read(const StartRef& start, bool isAhead, std::function<void(const Opened&)> done) {
    const auto file = source_.fileReference();
    MoviePlayback::Film film{[file] { return file->pathToRead(playingPatience); }, source_.rangeToRead(), start->place};
    film.isJoined = start->target == HYRenderingTargetEmbedded;
    const auto input = [weak = weakOf(&source_)] {
        const auto source = weak.lock();
        return source ? source->audioDelegates().value(0) : nullptr;
    };
    const auto during = [this, weak = weakOf(&source_), start](const std::function<void()>& block) {
        const auto source = weak.lock();
        if (!source) return;
        std::lock_guard lock(soundMutex_);
        if (start == heard_) block();
    };
    const bool willHaveInput = isAhead && source_.audioEngine();
    if (isHeardOn(start->target) && source_.hasAudio() && (input() || willHaveInput))
        film.sound = {
            .wantsMore =
                [input] {
                    const auto to = input();
                    return to && to->prefetchedAudioSamples() < samplesAhead &&
                           to->availablePrefetchAudioSampleSize() >= samplesAhead;
                },
            .take = [this, during](const SampleBufferRef& piece) { during([&] { source_.deliverAudio(piece); }); },
            .heard =
                [input](int64_t samples) {
                    const auto to = input();
                    return to ? to->currentPlaybackTimeWithSampleReferenceCount(samples).seconds() : INFINITY;
                },
            .end = [this, during] { during([this] { source_.soundDidEnd(); }); }};
    const Queue reading(QStringLiteral("movieReading"), Queue::Serial, Queue::Quality::UserInitiated);
    reading.async(
        [film = std::move(film), reading, done = std::move(done)] { done(MoviePlayback::open(film, reading)); });
}

// ---- Ready for the program

// Open for the program, at its first picture, while the operator may take the film next.
struct FilmPlayer::Cue {
    QString path;
    TimeRange range;
    FileVersion version = versionSoon(path);
    StartRef start = std::make_shared<const Start>(Start{HYRenderingTargetProgram});
    std::shared_ptr<MoviePlayback> playback; // null until it is open

    bool isOf(const Cue& other) const {
        const bool isReplaced = version && other.version && version != other.version;
        return path == other.path && range == other.range && !isReplaced;
    }
};

void FilmPlayer::setIsCued(bool isCued) {
    isCued_ = isCued;
    source_.movieQueue_.async([this, source = refOf(&source_)] { updateCue(); });
}

void FilmPlayer::updateCue() {
    requireCurrent(source_.movieQueue_);
    const auto release = [this] { Queue::global().async([over = std::exchange(cue_, nullptr)] {}); };
    const auto file = source_.fileReference();
    if (!isCued_ || !file || source_.isCleanedUp() || source_.renderingTarget() == HYRenderingTargetProgram)
        return release();
    const Cue wanted{file->fileURL().toLocalFile(), source_.rangeToRead()};
    if (cue_ && cue_->isOf(wanted)) return;
    release();
    cue_ = std::make_shared<Cue>(wanted);
    read(cue_->start, true, [queue = source_.movieQueue_, weak = std::weak_ptr(cue_)](const Opened& opened) {
        queue.async([weak, playback = opened.valueOr(nullptr)] {
            if (const auto cue = weak.lock()) cue->playback = playback;
        });
    });
}

std::shared_ptr<MoviePlayback> FilmPlayer::takeCue() {
    requireCurrent(source_.movieQueue_);
    const auto cue = std::exchange(cue_, nullptr);
    const auto file = source_.fileReference();
    if (!cue || !cue->playback || !cue->isOf({file->fileURL().toLocalFile(), source_.rangeToRead()})) return nullptr;
    hear(cue->start);
    return cue->playback;
}

} // namespace vela
