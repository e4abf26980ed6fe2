#include "app/kinds/media/playlists/PlaylistPlayer.h"

#include "app/kinds/media/playlists/HYPlaylistSource.h"
#include "app/kinds/media/playlists/PlaylistFilm.h"
#include "app/kinds/media/playlists/PlaylistMixer.h"

#include <QRandomGenerator>

namespace vela {

constexpr double openAhead = 5; // s before an item's turn
constexpr Seconds retryDelay(5);

PlaylistPlayer::PlaylistPlayer(HYPlaylistSource& source)
    : source_(source),
      mixer_(std::make_shared<PlaylistMixer>()),
      advanceQueue_(QStringLiteral("advanceQueue"), Queue::Serial, Queue::Quality::UserInitiated) {}

PlaylistPlayer::~PlaylistPlayer() = default;

// ---- Going on and off air

void PlaylistPlayer::followTarget() {
    std::lock_guard lock(mutex_);
    const HYRenderingTarget target = source_.renderingTarget();
    const Mode now = target == HYRenderingTargetProgram ? Mode::Program
                     : target == HYRenderingTargetNone  ? Mode::Off
                                                        : Mode::Preview;
    if (now == mode_) return;
    leave(std::exchange(mode_, now));
    begin();
}

void PlaylistPlayer::playAgainIfOver() {
    std::lock_guard lock(mutex_);
    if (!current_ || !current_->hasEnded() || opening_) return;
    leave(mode_);
    begin();
}

void PlaylistPlayer::leave(Mode mode) {
    dropNext();
    stop(std::move(outfading_));
    stop(current_);
    setCurrentFilm(nullptr);
    showPicture();
    if (mode == Mode::Preview) {
        order_ = std::exchange(storedOrder_, {});
        currentItem_ = std::move(storedItem_);
    }
    if (mode != Mode::Off && source_.restartOnLiveActive() && !wasChosen_) {
        currentItem_ = nullptr;
    } else if (mode == Mode::Program && !isCued_) {
        const auto isAvailable = [](const Item& item) { return !item->notAvailable(); };
        const auto next = std::find_if(order_.begin() + placeOfCurrent() + 1, order_.end(), isAvailable);
        currentItem_ = next != order_.end() ? *next : order_.value(0);
    }
}

void PlaylistPlayer::begin() {
    skipped_.clear();
    isCued_ = mode_ != Mode::Off;
    if (mode_ == Mode::Preview) {
        storedItem_ = currentItem_;
        storedOrder_ = order_;
    }
    if (mode_ != Mode::Off && source_.nonStopActive() && source_.restartOnLiveActive()) {
        if (!wasChosen_) currentItem_ = nullptr;
        order_ = drawOrder(currentItem_);
    }
    updateCurrentItem(currentItem_);
    prepareNext();
}

// ---- The order

// A random one begins with the item that is there already, or those before it would be left out.
PlaylistItems PlaylistPlayer::drawOrder(const Item& first) const {
    PlaylistItems order = source_.playlist();
    if (!source_.randomActive()) return order;
    std::shuffle(order.begin(), order.end(), *QRandomGenerator::global());
    if (order.removeOne(first)) order.prepend(first);
    return order;
}

// One that was removed while it plays stands outside of the order, right behind what is left of those before it.
qsizetype PlaylistPlayer::placeOfCurrent() const {
    const qsizetype at = order_.indexOf(currentItem_);
    return at < 0 && currentItem_ ? order_.indexOf(itemBefore_) : at;
}

void PlaylistPlayer::updateCurrentPlaylist() {
    std::lock_guard lock(mutex_);
    PlaylistItems past = order_.first(placeOfCurrent() + 1);
    order_ = drawOrder(currentItem_);
    nextOrder_ = drawOrder();
    skipped_.clear();
    if (mode_ == Mode::Preview) storedOrder_ = drawOrder(storedItem_);
    if (!order_.contains(storedItem_)) storedItem_ = nullptr;
    if (order_.contains(currentItem_)) return updateCurrentItem(currentItem_);
    if (source_.randomActive()) past.clear(); // in another order that place means nothing
    while (!past.isEmpty() && !order_.contains(past.last())) past.removeLast();
    itemBefore_ = past.value(past.size() - 1);
    const Item playing = current_ ? current_->item : nullptr;
    isCued_ = mode_ != Mode::Off && !playing;
    updateCurrentItem(playing);
}

void PlaylistPlayer::movePlayheadTo(const Item& item) {
    std::lock_guard lock(mutex_);
    skipped_.clear();
    isCued_ = mode_ != Mode::Off;
    wasChosen_ = true;
    order_ = drawOrder(item);
    if (mode_ == Mode::Preview) {
        storedItem_ = item;
        storedOrder_ = order_;
    }
    if (mode_ != Mode::Program)
        for (const Item& other : std::as_const(order_)) other->notAvailable = false;
    updateCurrentItem(item);
    prepareNext();
}

// The preview runs through the list without moving the mark.
void PlaylistPlayer::updateCurrentItem(const Item& item) {
    currentItem_ = item;
    const Item chosen = mode_ == Mode::Preview ? storedItem_ : currentItem_;
    const Item marked = chosen ? chosen : source_.playlist().value(0);
    for (const Item& other : std::as_const(order_))
        if (other->activeInCurrentPlaylist() != (other == marked)) other->activeInCurrentPlaylist = other == marked;
    const Item told = item ? item : marked;
    data_ = told ? told->dictionaryRepresentation() : QVariantMap();
    updateTimes();
}

double PlaylistPlayer::crossfadeBetween(const HYPlaylistItem& ending, const HYPlaylistItem& starting) const {
    if (!source_.crossfadeActive() || ending.hasVideo || starting.hasVideo) return 0;
    return std::min({source_.crossfadeTime(), ending.duration().seconds() / 2, starting.duration().seconds() / 2});
}

void PlaylistPlayer::updateTimes() {
    std::lock_guard lock(mutex_);
    totalRemainingTime_ = currentCrossfade_ = 0;
    const HYPlaylistItem* following = nullptr;
    const auto crossfadeAfter = [&](const HYPlaylistItem& item) {
        return following ? crossfadeBetween(item, *following) : 0;
    };
    const qsizetype current = placeOfCurrent();
    for (qsizetype at = order_.size() - 1; at > current; --at) {
        const Item& item = order_.at(at);
        if (item->notAvailable()) continue;
        totalRemainingTime_ += item->duration().seconds() - crossfadeAfter(*item);
        following = item.get();
    }
    if (currentItem_) currentCrossfade_ = crossfadeAfter(*currentItem_);
}

// An item that is not available is tried again at each of its turns, for a drive may come back.
PlaylistPlayer::Turn PlaylistPlayer::nextTurn() const {
    if (mode_ == Mode::Program && !isCued_ && !source_.nonStopActive()) return {};
    const auto firstOf = [this](const PlaylistItems& order, qsizetype from) -> Item {
        const auto found = std::find_if(order.begin() + from, order.end(), [this](const Item& item) {
            return !skipped_.contains(item.get()) && (mode_ == Mode::Program || item->hasVideo);
        });
        return found != order.end() ? *found : nullptr;
    };
    const qsizetype at = placeOfCurrent();
    if (const Item item = firstOf(order_, isCued_ && at >= 0 ? at : at + 1)) return {item};
    if (mode_ == Mode::Program && !source_.loopActive()) return {};
    return {firstOf(nextOrder_, 0), true};
}

// ---- Opening ahead

bool PlaylistPlayer::nearsEnd() const {
    if (mode_ == Mode::Off) return false;
    if (isCued_ || !current_ || current_->hangs()) return true;
    return current_->remainingTime() < openAhead + (source_.crossfadeActive() ? source_.crossfadeTime() : 0);
}

PlaylistPlayer::Turn PlaylistPlayer::prepareNext() {
    if (next_ && next_->hasEnded()) skip(next_->item);
    const Turn turn = opening_ || nearsEnd() ? nextTurn() : Turn();
    if (turn.item == opening_) return turn;
    dropNext();
    opening_ = turn.item;
    if (!opening_) return turn;
    Queue(QStringLiteral("playlistItem"), Queue::Serial, Queue::Quality::UserInitiated)
        .async([this, weak = weakOf(&source_), item = opening_, mode = mode_, request = request_] {
            if (const auto source = weak.lock()) open(item, mode, request);
        });
    watchOpening(request_);
    return turn;
}

// An item is passed over when its disk does not answer; one that is only slow has all the time that it wants.
void PlaylistPlayer::watchOpening(uint64_t request) {
    advanceQueue_.after(playingPatience, [this, weak = weakOf(&source_), request] {
        const auto source = weak.lock();
        if (!source) return;
        std::unique_lock lock(mutex_);
        if (request != request_ || !opening_ || (next_ && next_->isReadyToPlay())) return;
        const auto file = opening_->fileReference();
        lock.unlock();
        if (!file || presenceOfFile(file->pathToRead()) != FilePresence::Silent) return watchOpening(request);
        lock.lock();
        if (request != request_ || !opening_) return;
        skip(opening_);
        prepareNext();
    });
}

void PlaylistPlayer::open(const Item& item, Mode mode, uint64_t request) {
    if (std::lock_guard lock(mutex_); request != request_) return;
    const auto film = make<PlaylistFilm>(item);
    const auto file = item->fileReference();
    if (file && file->checkFileStatus(playingPatience) != HYFileStatusMissing) film->setupWithFileReference(file);
    if (std::lock_guard lock(mutex_); request != request_) return stop(film);
    const bool isPlayable = film->hasVideo() || (film->hasAudio() && mode == Mode::Program);
    if (isPlayable) {
        item->hasAudio = film->hasAudio();
        item->hasVideo = film->hasVideo();
        source_.onMainQueue([this] { source_.updateVideoSourceProperties(); });
        if (mode == Mode::Program && film->hasAudio()) {
            source_.connectToMixer();
            mixer_->add(film->voice);
            if (source_.audioEngine()) film->addAudioDelegate(film->voice);
        }
        film->activateForRenderingTarget(mode == Mode::Program ? HYRenderingTargetEmbedded
                                                               : HYRenderingTargetCropPreview);
    }

    std::lock_guard lock(mutex_);
    if (request != request_) return stop(film);
    next_ = film;
    if (isPlayable) return;
    skip(item);
    prepareNext();
}

void PlaylistPlayer::skip(Item item) {
    skipped_.insert(item.get());
    item->notAvailable = true;
    dropNext();
    updateTimes();
    // Where nothing is left to play, all are tried again: the disk that held them may come back.
    advanceQueue_.after(retryDelay, [this, weak = weakOf(&source_), request = request_] {
        const auto source = weak.lock();
        if (!source) return;
        std::lock_guard lock(mutex_);
        if (request == request_ && (!current_ || source_.loopActive() || !nextTurn().item)) skipped_.clear();
    });
}

void PlaylistPlayer::dropNext() {
    ++request_;
    opening_ = nullptr;
    if (current_) current_->voice->successor = nullptr;
    stop(std::move(next_));
}

void PlaylistPlayer::stop(Ref<PlaylistFilm> film) {
    if (!film) return;
    film->setMediaControllableDelegate({});
    film->voice->fadeOut(0.005); // or it would click
    advanceQueue_.after(Seconds(0.1), [mixer = mixer_, film = std::move(film)] {
        mixer->remove(film->voice);
        film->cleanup();
    });
}

// ---- Playing

bool PlaylistPlayer::bringFirstPicture() {
    std::lock_guard lock(mutex_);
    if (current_ && !isCued_) return true;
    prepareNext();
    if (!next_ || !next_->isReadyToPlay()) return !opening_;
    if (!next_->hasVideo()) return true;
    next_->bringFirstPicture();
    const auto first = next_->unfilteredVideoFrame();
    if (first && std::exchange(picture_, first) != first) source_.setVideoFrameAndApplyFilter(first);
    return source_.videoFrame() != nullptr;
}

void PlaylistPlayer::cycle(double time, double frameDuration) {
    std::lock_guard lock(mutex_); // first: who comes second with the same time must find its picture
    if (!source_.advanceLastRenderTime(time)) return;
    if (current_) current_->cycleWithLayerTime(time, frameDuration);
    if (outfading_) {
        outfading_->cycleWithLayerTime(time, frameDuration);
        if (outfading_->hasEnded() || outfading_->voice->hasFadedOut()) stop(std::move(outfading_));
    }
    const Turn turn = prepareNext();
    if (next_ && next_->isReadyToPlay()) advanceIfDue(turn, time, frameDuration);
    showPicture();
}

void PlaylistPlayer::advanceIfDue(const Turn& turn, double time, double frameDuration) {
    double fade = 0;
    const bool hangs = current_ && current_->hangs();
    if (hangs) current_->item->notAvailable = true;
    if (current_ && !isCued_ && !hangs) {
        // Also near its end, where the user may have dragged it; but not when the next one is heard already.
        if (current_->isPaused() && !next_->voice->hasStarted()) return;
        const double left = current_->remainingTime();
        fade = left < 0 ? 0 : crossfadeBetween(*current_->item, *turn.item);
        // Without a fade the sound changes over by itself, between two samples, and the picture follows it.
        current_->voice->successor = fade > 0 ? nullptr : next_->voice.get();
        if (!next_->voice->hasStarted() && (left < 0 || left > fade)) return;
        if (left > 0) fade = std::min(fade, left);
    }
    stop(std::move(outfading_));
    if (fade > 0) {
        outfading_ = current_;
        outfading_->setMediaControllableDelegate({});
        outfading_->voice->fadeOut(fade);
    } else {
        stop(current_);
    }
    setCurrentFilm(std::exchange(next_, nullptr));
    current_->voice->start(fade);
    current_->cycleWithLayerTime(time, frameDuration);

    opening_ = nullptr;
    isCued_ = false;
    wasChosen_ = wasChosen_ && mode_ != Mode::Program;
    skipped_.clear();
    turn.item->notAvailable = false;
    if (turn.wraps) order_ = std::exchange(nextOrder_, drawOrder());
    updateCurrentItem(turn.item);
}

// A film that has no picture for the moment leaves the last one there.
void PlaylistPlayer::showPicture() {
    const auto frame = current_ ? current_->unfilteredVideoFrame() : nullptr;
    const auto picture = frame || !current_ || !current_->hasVideo() ? frame : picture_;
    if (std::exchange(picture_, picture) != picture) source_.setVideoFrameAndApplyFilter(picture);
}

// ---- What others ask

void PlaylistPlayer::setCurrentFilm(const Ref<PlaylistFilm>& film) {
    {
        std::lock_guard lock(currentMutex_);
        current_ = film;
    }
    if (film) film->setMediaControllableDelegate(controlDelegate_);
    if (const auto delegate = controlDelegate_.lock()) delegate->availableMediaControlsDidChange(source_);
}

Ref<PlaylistFilm> PlaylistPlayer::currentFilm() const {
    std::lock_guard lock(currentMutex_);
    return current_;
}

void PlaylistPlayer::setMediaControllableDelegate(const Weak<HYMediaControllableDelegate>& delegate) {
    std::lock_guard lock(mutex_);
    controlDelegate_ = delegate;
    if (current_) current_->setMediaControllableDelegate(delegate);
}

QVariantMap PlaylistPlayer::data() const {
    std::lock_guard lock(mutex_);
    return data_;
}

// Layers take a remaining time of 0 for the end, so it is never that while something is still to come.
double PlaylistPlayer::remainingTime() const {
    std::lock_guard lock(mutex_);
    if (mode_ == Mode::Preview) return -1;
    const bool isOpening = opening_ && (isCued_ || !current_ || current_->hasEnded());
    const double left = current_ && !isCued_ ? current_->remainingTime() : isOpening ? -1 : 0;
    if (!source_.nonStopActive()) return left;
    if (source_.loopActive() && !nextOrder_.isEmpty()) return -1;
    const double own = left >= 0 ? left : currentItem_ ? currentItem_->duration().seconds() : 0;
    const double total = std::max(0.0, own - currentCrossfade_) + (current_ || isOpening ? totalRemainingTime_ : 0);
    return total > 0 ? total : isOpening ? -1 : left;
}

} // namespace vela
