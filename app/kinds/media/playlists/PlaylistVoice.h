#pragma once

#include "app/core/interfaces/HYAudioDataProvider.h"
#include "platform/audio/AudioBlockBuffer.h"

namespace vela {

// The sound of one item of a playlist, stored ahead by its film and silent until it is started. Fades follow the cube
// root. One thread delivers, one renders; the rest is safe from any.
class PlaylistVoice : public HYAudioDataProviderDelegate {
public:
    static constexpr int sampleRate = 48000;
    static constexpr uint32_t channels = 2;

    // Does nothing once it has started.
    void start(double fadeSeconds = 0);
    bool hasStarted() const { return hasStarted_; }
    // From where it is, also in the middle of fading in.
    void fadeOut(double seconds);
    bool hasFadedOut() const { return hasFadedOut_; }
    std::atomic<bool> isPaused = false;
    // Starts with the sample after this one's last. Only compared, never followed.
    std::atomic<const PlaylistVoice*> successor = nullptr;

    // The delivering thread.
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider& provider, const SampleBufferRef& buffer) override;
    uint32_t availablePrefetchAudioSampleSize() const override { return buffer_.freeFrames(channels); }
    uint32_t prefetchedAudioSamples() const override { return buffer_.storedFrames(); }
    MediaTime currentPlaybackTimeWithSampleReferenceCount(int64_t count) const override;
    void markEnd() { isComplete_ = true; }
    void clear();

    // The rendering thread: adds its sound to the frames from `begin` to `end`, and answers where it has left off.
    uint32_t addTo(const AudioBufferList& buffers, uint32_t begin, uint32_t end);
    bool isOver() const { return isComplete_ && buffer_.storedFrames() == 0; }

private:
    float nextGain();

    AudioBlockBuffer buffer_{size_t(sampleRate) * channels * sizeof(float)};
    std::atomic<bool> hasStarted_ = false, isComplete_ = false, hasFadedOut_ = false;
    std::atomic<uint32_t> fadeIn_ = 0, fadeOut_ = 0; // frames, until the rendering thread takes them
    double level_ = 1, step_ = 0;                    // the rendering thread's; linear
};

} // namespace vela
