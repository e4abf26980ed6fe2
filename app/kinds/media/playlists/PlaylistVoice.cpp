#include "app/kinds/media/playlists/PlaylistVoice.h"

namespace vela {

void PlaylistVoice::start(double fadeSeconds) {
    if (hasStarted_) return;
    fadeIn_ = uint32_t(fadeSeconds * sampleRate);
    hasStarted_ = true;
}

void PlaylistVoice::fadeOut(double seconds) {
    fadeOut_ = std::max(1u, uint32_t(seconds * sampleRate));
}

void PlaylistVoice::providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef& buffer) {
    const auto frames = uint32_t(buffer->sampleCount);
    AudioBuffer planes[channels];
    for (uint32_t i = 0; i < channels; ++i) // only read
        planes[i] = {1, frames * uint32_t(sizeof(float)), const_cast<float*>(buffer->channel(int(i)))};
    buffer_.write({channels, planes}, frames, {});
}

MediaTime PlaylistVoice::currentPlaybackTimeWithSampleReferenceCount(int64_t count) const {
    if (isOver()) return MediaTime::positiveInfinity();
    return {std::max<int64_t>(0, count - buffer_.storedFrames()), sampleRate};
}

void PlaylistVoice::clear() {
    isComplete_ = false;
    buffer_.requestClear();
}

uint32_t PlaylistVoice::addTo(const AudioBufferList& buffers, uint32_t begin, uint32_t end) {
    if (!hasStarted_ || isPaused || hasFadedOut_) return begin;
    if (const uint32_t frames = fadeIn_.exchange(0)) level_ = 0, step_ = 1.0 / frames;
    if (const uint32_t frames = fadeOut_.exchange(0)) step_ = -std::max(level_, 1e-6) / frames;

    uint32_t at = begin;
    for (AudioBlockBuffer::Block block; at < end && buffer_.peek(block);) {
        const uint32_t frames = std::min(block.frames, end - at);
        for (uint32_t frame = 0; frame < frames; ++frame, ++at) {
            const float gain = nextGain();
            for (uint32_t i = 0; i < std::min(buffers.count, channels); ++i)
                buffers[i].samples()[at] += gain * block.channel(i)[frame];
        }
        buffer_.consume(frames);
    }
    hasFadedOut_ = step_ < 0 && level_ == 0;
    return at;
}

float PlaylistVoice::nextGain() {
    level_ = std::clamp(level_ + step_, 0.0, 1.0);
    return level_ == 1 ? 1 : std::cbrt(float(level_));
}

} // namespace vela
