#include "platform/media/PreviewPlayer.h"

#include "platform/data/FileLooks.h"
#include "platform/media/PlaybackEngine.h"

namespace vela {

// What the playing thread needs of the player's sound.
struct PreviewPlayer::Sound {
    std::mutex mutex;
    AudioHandler output;
    AudioTap tap;
    std::atomic<float> gain{1};

    void give(const SampleBufferRef& sound, uint64_t hostTime) {
        AudioHandler toOutput;
        AudioTap toTap;
        {
            std::lock_guard lock(mutex);
            toOutput = output, toTap = tap;
        }
        const float factor = gain;
        if (!toTap && factor == 1) {
            if (toOutput) toOutput(sound, hostTime);
            return;
        }
        const auto changed = std::make_shared<SampleBuffer>(*sound);
        if (toTap) toTap(*changed);
        if (factor != 1) amplify(*changed, factor);
        if (toOutput) toOutput(changed, hostTime);
    }

private:
    static void amplify(SampleBuffer& sound, float factor) {
        auto* samples = reinterpret_cast<float*>(sound.data.data());
        for (qsizetype i = 0; i < sound.data.size() / qsizetype(sizeof(float)); ++i) samples[i] *= factor;
    }
};

PreviewPlayer::PreviewPlayer(const QString& path) : path_(path), sound_(std::make_shared<Sound>()) {}

void PreviewPlayer::setup() {
    // The thread tells the main one, which looks whether the player still exists.
    auto onMain = [weak = Weak<PreviewPlayer>(std::static_pointer_cast<PreviewPlayer>(shared_from_this()))](
                      std::function<void(PreviewPlayer&)> act) {
        Queue::main().async([weak, act = std::move(act)] {
            if (auto player = weak.lock()) act(*player);
        });
    };
    engine_ = std::make_shared<PlaybackEngine>(
        path_, PlaybackEngine::Events{
                   [onMain] { onMain([](auto& player) { player.didStart(); }); },
                   [onMain] { onMain([](auto& player) { player.didEnd(); }); },
                   [onMain](const Error& error) { onMain([error](auto& player) { player.didFail(error); }); }});
    engine_->setAudioHandler(
        [sound = sound_](const SampleBufferRef& buffer, uint64_t hostTime) { sound->give(buffer, hostTime); });
    engine_->start();
}

PreviewPlayer::~PreviewPlayer() {
    if (engine_) engine_->stop();
}

void PreviewPlayer::rateChanged() {
    if (error_ || !(rate >= 0)) rate.storeSilently(0);
    const double wanted = rate;
    engine_->setRate(wanted);
    const int status = wanted == 0 ? Paused : timeControlStatus() == Playing ? Playing : WaitingToPlay;
    if (status != timeControlStatus()) timeControlStatus = status;
}

void PreviewPlayer::soundChanged() {
    sound_->gain = isMuted ? 0.f : float(volume);
}

void PreviewPlayer::didStart() {
    if (rate > 0 && timeControlStatus() != Playing) timeControlStatus = Playing;
}

void PreviewPlayer::didEnd() {
    pause();
    if (auto handler = endHandler_) handler();
}

void PreviewPlayer::didFail(const Error& error) {
    error_ = error;
    pause();
}

MediaTime PreviewPlayer::currentTime() const {
    return engine_->currentTime();
}

void PreviewPlayer::seek(const MediaTime& time, std::function<void(bool finished)> completion) {
    engine_->seek(time, [completion = std::move(completion)](bool finished) {
        if (completion) Queue::main().async([completion, finished] { completion(finished); });
    });
}

void PreviewPlayer::setForwardPlaybackEndTime(const MediaTime& time) {
    engine_->setEndTime(time);
}

void PreviewPlayer::setVideoHandler(VideoHandler handler) {
    engine_->setVideoHandler(std::move(handler));
}

void PreviewPlayer::setAudioHandler(AudioHandler handler) {
    std::lock_guard lock(sound_->mutex);
    sound_->output = std::move(handler);
}

void PreviewPlayer::setAudioTap(AudioTap tap) {
    std::lock_guard lock(sound_->mutex);
    sound_->tap.swap(tap); // the one before goes without the lock
}

bool PreviewPlayer::hasSound() const {
    const auto look = [path = path_] {
        const auto asset = Asset::open(path);
        const AssetTrack* track = asset ? (*asset)->firstTrack(MediaType::Audio) : nullptr;
        return track && track->isDecodable;
    };
    return lookAtFile(path_, briefPatience, look).value_or(true);
}

Token PreviewPlayer::addPeriodicTimeObserver(double interval, std::function<void(MediaTime)> handler) {
    Weak<PreviewPlayer> weak = std::static_pointer_cast<PreviewPlayer>(shared_from_this());
    auto timer = std::make_shared<Timer>(Queue::main(), Seconds(interval), [weak, handler = std::move(handler)] {
        auto player = weak.lock();
        if (player && player->timeControlStatus() == Playing) handler(player->currentTime());
    });
    return Token([timer] { timer->cancel(); });
}

} // namespace vela
