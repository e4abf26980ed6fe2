#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/SoundSeam.h"
#include "app/core/audio/graph/MixClock.h"
#include "platform/audio/AudioUnit.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/audio/Lateness.h"
#include "platform/threads/Published.h"

namespace vela {

// Reads the engine's mixes for a device, a buffer of each behind the engine, whatever their clocks and whichever was
// held up. What is not there is silence.
class MixPlayout {
public:
    using Ring = std::shared_ptr<HYAudioRingBuffer>;

    // The mixes in the order of their channels; a null one stands for a channel without. There may be more channels.
    MixPlayout(std::vector<Ring> mixes, std::shared_ptr<const MixClock> clock, double sampleRate,
               uint32_t deviceBufferFrames, uint32_t channels, const QString& deviceName);
    ~MixPlayout();

    // Plays other mixes from now on. Those that stay are not interrupted.
    void setMixes(std::vector<Ring> mixes);

    // Whether the engine has come as far as the device's next buffer, or is not to be waited for. The device's thread.
    bool isReady() const;
    // The device's thread, at the engine's rate.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);
    // How fast it is to be read from now on.
    double speed() const { return lateness_.speed(); }

private:
    bool isDue(uint32_t frames);
    bool read(const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);
    bool fetch(uint32_t frames, const AudioBufferList& buffers);

    Published<std::vector<Ring>> mixes_;
    const std::shared_ptr<const MixClock> clock_;
    const double sampleRate_;
    const uint32_t deviceFrames_; // that a buffer of the device takes
    const uint32_t reserve_;      // frames between what is read and the end of what the engine has stored
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;

    // The device's thread alone.
    uint64_t engineStart_ = 0; // host time, of the engine's last one; 0 until it has begun
    int64_t next_ = 0;         // sample time
    bool isWaiting_ = false;   // for the reserve
    Lateness lateness_;
    const OwnedAudioBufferList leaving_;
    SoundSeam seam_;
};

} // namespace vela
