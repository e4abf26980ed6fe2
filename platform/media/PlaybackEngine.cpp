#include "platform/media/PlaybackEngine.h"

#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr uint64_t soundAhead = 150'000'000; // nanoseconds that sound is given out before it is due
constexpr uint64_t tooLate = 100'000'000;    // for a picture to be worth showing

} // namespace

// One stretch of playing, from a start or seek to the next.
struct PlaybackEngine::Run {
    double rate;
    MediaTime from, end;
    uint64_t order;
    uint64_t begin = 0; // host time of `from`
    std::unique_ptr<AssetReader> reader;
    std::shared_ptr<AssetReaderOutput> video, audio;
    SampleBufferRef picture, sound; // the next ones

    uint64_t due(const MediaTime& time) const {
        return begin + uint64_t(std::max(0.0, (time - from).seconds() / rate) * 1e9);
    }
    void take(SampleBufferRef& next, AssetReaderOutput* output) {
        next = output ? output->copyNextSampleBuffer() : nullptr;
        // Some files don't tell how long they are.
        if (!next && !end.isNumeric() && !picture && !sound) end = last;
        if (next) last = next->presentationTime();
    }
    MediaTime last;
};

void PlaybackEngine::start() {
    thread_.start(QStringLiteral("PreviewPlayer"), [self = shared_from_this()] { self->serve(); });
}

void PlaybackEngine::stop() {
    std::unique_lock giving(giving_, std::defer_lock);
    if (!thread_.isCurrent()) giving.lock();
    VideoHandler video; // these go without the lock
    AudioHandler audio;
    std::lock_guard lock(mutex_);
    stops_ = true;
    ++order_;
    video_.swap(video);
    audio_.swap(audio);
    changed_.notify_all();
}

void PlaybackEngine::setRate(double rate) {
    std::lock_guard lock(mutex_);
    if (rate == rate_) return;
    position_ = positionNow();
    runningSince_ = 0;
    rate_ = rate;
    ++order_;
    changed_.notify_all();
}

void PlaybackEngine::seek(const MediaTime& time, std::function<void(bool)> done) {
    std::function<void(bool)> overtaken;
    {
        std::lock_guard lock(mutex_);
        position_ = std::max(time, MediaTime::zero());
        runningSince_ = 0;
        overtaken = std::exchange(
            sought_, done ? std::move(done) : [](bool) {});
        ++order_;
    }
    changed_.notify_all();
    if (overtaken) overtaken(false);
}

MediaTime PlaybackEngine::positionNow() const {
    if (runningSince_ == 0) return position_;
    const uint64_t now = hostTime();
    const double seconds = now > runningSince_ ? double(now - runningSince_) / 1e9 * rate_ : 0;
    return std::min(position_ + MediaTime::fromSeconds(seconds, 90000), endTime_);
}

MediaTime PlaybackEngine::currentTime() const {
    std::lock_guard lock(mutex_);
    return positionNow();
}

void PlaybackEngine::setEndTime(const MediaTime& time) {
    std::lock_guard lock(mutex_);
    endTime_ = time.isNumeric() ? time : MediaTime::positiveInfinity();
    if (runningSince_ == 0) return;
    position_ = positionNow();
    runningSince_ = 0;
    ++order_;
    changed_.notify_all();
}

void PlaybackEngine::setVideoHandler(VideoHandler handler) {
    std::lock_guard lock(mutex_);
    video_ = std::move(handler);
}

void PlaybackEngine::setAudioHandler(AudioHandler handler) {
    std::lock_guard lock(mutex_);
    audio_ = std::move(handler);
}

void PlaybackEngine::serve() {
    std::unique_lock lock(mutex_);
    for (uint64_t done = 0; !stops_;) {
        changed_.wait(lock, [&] { return stops_ || order_ != done; });
        if (stops_) break;
        done = order_;
        const double rate = rate_;
        const MediaTime from = position_;
        lock.unlock();
        perform(rate, from, done);
        lock.lock();
    }
    auto sought = std::exchange(sought_, {});
    lock.unlock();
    if (sought) sought(false);
}

void PlaybackEngine::perform(double rate, const MediaTime& from, uint64_t order) {
    Result<void> result;
    if (!asset_) {
        auto asset = Asset::open(path_);
        if (asset)
            asset_ = *asset;
        else
            result = asset.error();
    }
    Run run{rate, from, {}, order};
    if (result) result = rate > 0 ? prepare(run) : showStill(from);
    std::function<void(bool)> sought;
    {
        std::lock_guard lock(mutex_);
        if (isOvertaken(order)) return;
        sought = std::exchange(sought_, {});
    }
    if (sought) sought(bool(result));
    if (!result)
        events_.failed(result.error());
    else if (rate > 0)
        play(run);
}

// Only after a seek: whoever pauses keeps the picture that is there.
Result<void> PlaybackEngine::showStill(const MediaTime& time) {
    {
        std::lock_guard lock(mutex_);
        if (!sought_ || !video_) return {};
    }
    const AssetTrack* track = asset_->firstTrack(MediaType::Video);
    if (!track) return {};
    AssetReader reader(asset_);
    reader.setTimeRange({time, MediaTime::positiveInfinity()});
    auto output = reader.addVideoOutput(*track);
    if (!output) return {};
    if (auto started = reader.startReading(); !started) return started;
    if (auto picture = output->copyNextSampleBuffer()) give(picture, 0);
    return reader.status() == AssetReader::Status::Failed ? Result<void>(reader.error()) : Result<void>();
}

Result<void> PlaybackEngine::prepare(Run& run) {
    std::unique_lock lock(mutex_);
    const MediaTime endTime = endTime_;
    lock.unlock();
    run.end = std::min(endTime, asset_->duration());
    run.last = run.from;
    run.reader = std::make_unique<AssetReader>(asset_);
    run.reader->setTimeRange({run.from, endTime - run.from}); // some files last longer than they say
    if (auto* track = asset_->firstTrack(MediaType::Video)) run.video = run.reader->addVideoOutput(*track);
    // At other speeds the sound would have another pitch.
    if (auto* track = asset_->firstTrack(MediaType::Audio); track && run.rate == 1)
        run.audio = run.reader->addAudioOutput(*track);
    if (!run.video && !run.audio) return {}; // time passes all the same
    if (auto started = run.reader->startReading(); !started) return started;
    run.take(run.picture, run.video.get());
    run.take(run.sound, run.audio.get());
    return run.reader->status() == AssetReader::Status::Failed ? Result<void>(run.reader->error()) : Result<void>();
}

void PlaybackEngine::play(Run& run) {
    {
        std::lock_guard lock(mutex_);
        if (isOvertaken(run.order)) return;
        position_ = run.from;
        runningSince_ = run.begin = hostTime();
    }
    events_.started();
    while (!isOvertaken(run.order)) {
        const uint64_t now = hostTime();
        const uint64_t soundDue = run.sound ? run.due(run.sound->presentationTime()) : UINT64_MAX;
        const uint64_t pictureDue = run.picture ? run.due(run.picture->presentationTime()) : UINT64_MAX;
        if (run.sound && soundDue < now + soundAhead) {
            give(run.sound, soundDue);
            run.take(run.sound, run.audio.get());
        } else if (run.picture && pictureDue <= now) {
            const SampleBufferRef picture = run.picture;
            const bool isLate = now - pictureDue >= tooLate;
            if (!isLate) give(picture, pictureDue);
            run.take(run.picture, run.video.get());
            if (isLate && !run.picture) give(picture, pictureDue); // the last one stays, however late it comes
        } else if (run.sound || run.picture) {
            waitUntil(std::min(run.sound ? soundDue - soundAhead : UINT64_MAX, pictureDue), run.order);
        } else if (run.end > run.from && now < run.due(run.end)) {
            waitUntil(run.due(run.end), run.order);
        } else {
            return end(run);
        }
    }
}

void PlaybackEngine::end(const Run& run) {
    {
        std::lock_guard lock(mutex_);
        if (isOvertaken(run.order)) return;
        position_ = run.end;
        runningSince_ = 0;
    }
    events_.ended();
}

void PlaybackEngine::give(const SampleBufferRef& sample, uint64_t time) {
    std::lock_guard giving(giving_);
    std::unique_lock lock(mutex_);
    const VideoHandler video = video_;
    const AudioHandler audio = audio_;
    lock.unlock();
    const bool isPicture = sample->mediaType() == MediaType::Video;
    if (isPicture && video) video(sample);
    if (!isPicture && audio) audio(sample, time);
}

void PlaybackEngine::waitUntil(uint64_t time, uint64_t order) {
    std::unique_lock lock(mutex_);
    changed_.wait_until(lock, std::chrono::steady_clock::time_point(std::chrono::nanoseconds(time)),
                        [&] { return isOvertaken(order); });
}

} // namespace vela
