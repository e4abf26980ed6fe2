#include "app/core/audio/players/TappablePreviewPlayer.h"

#include "platform/media/PreviewPlayer.h"

namespace vela {

namespace {

// Brings one tap the player's buffers. It goes when the player has let go of it, after the last of them.
class Tapping {
public:
    explicit Tapping(const Ref<AudioTap>& tap) : tap_(tap) {}
    ~Tapping() { tap_->tapFinalize(); }
    Tapping(const Tapping&) = delete;

    void process(SampleBuffer& sound) {
        const AudioStreamDescription& format = sound.format->audio;
        if (format != format_) tap_->tapPrepare(PreviewPlayer::MaximumSoundFrames, format);
        format_ = format;
        const auto frames = uint32_t(sound.sampleCount);
        auto* samples = reinterpret_cast<float*>(sound.data.data());
        std::vector<AudioBuffer> channels;
        for (uint32_t i = 0; i < format.channelsPerFrame; ++i)
            channels.push_back({1, frames * uint32_t(sizeof(float)), samples + size_t(i) * frames});
        tap_->tapProcess({uint32_t(channels.size()), channels.data()}, frames);
    }

private:
    const Ref<AudioTap> tap_;
    AudioStreamDescription format_;
};

} // namespace

bool TappablePreviewPlayer::hasAudioTrack() const {
    return player_->hasSound();
}

bool TappablePreviewPlayer::setAudioTap(const Ref<AudioTap>& tap) {
    player_->setAudioTap(nullptr);
    if (tap)
        player_->setAudioTap(
            [tapping = std::make_shared<Tapping>(tap)](SampleBuffer& sound) { tapping->process(sound); });
    return true;
}

} // namespace vela
