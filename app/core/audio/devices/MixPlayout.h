#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/SoundSeam.h"
#include "app/core/audio/graph/MixClock.h"
#include "platform/audio/AudioUnit.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/threads/Published.h"

namespace vela {

// Reads the engine's mixes for a device, a fixed time behind the engine. Neither clock is exact to the buffer, so the
// distance grows whenever the device was faster. What is not there is silence.
class MixPlayout {
public:
    using Ring = std::shared_ptr<HYAudioRingBuffer>;

    // The mixes in the order of their channels. There may be more channels.
    MixPlayout(std::vector<Ring> mixes, std::shared_ptr<const MixClock> clock, uint32_t deviceBufferFrames,
               double sampleRate, const QString& deviceName);
    ~MixPlayout();

    // Other mixes from now on. Those that stay are not interrupted.
    void setMixes(std::vector<Ring> mixes);

    // The device's thread, at the engine's rate.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);

    // Finds its place anew. From any thread.
    void resync() { resyncRequested_ = true; }
    // How often it did, the start included.
    int resyncCount() const { return resyncs_; }

private:
    void synchronize(uint32_t frames);
    bool fetch(uint32_t frames, const AudioBufferList& buffers);

    Published<std::vector<Ring>> mixes_;
    const std::shared_ptr<const MixClock> clock_;
    const int64_t longestDistance_;
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    std::atomic<bool> resyncRequested_{false};
    std::atomic<int> resyncs_{0};

    // The device's thread alone.
    int64_t distance_; // frames behind the end of what the engine has stored
    double nextSampleTime_ = 0;
    int64_t fetchSampleTime_ = 0;
    bool isSynchronized_ = false;
    SoundSeam seam_;
    uint64_t engineStart_ = 0; // host time, of the engine's last one
};

} // namespace vela
