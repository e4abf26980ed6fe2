#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/SoundSeam.h"
#include "platform/audio/AudioBlockBuffer.h"
#include "platform/audio/AudioDevices.h"

namespace vela {

// Plays what a producer has stored, exactly as much as the mixer asks for: first silence until the safety offset has
// passed since the first sound came, later silence whenever nothing is there. Or, once it knows the rate of the stamps,
// all of it at its own time. The producer's thread writes to `buffer` and may read everything.
class InputPlayout {
public:
    InputPlayout(size_t bufferBytes, uint32_t safetyOffset, Ref<HYAudioErrorReporter> reporter,
                 const QString& writerDescription);
    ~InputPlayout();

    AudioBlockBuffer buffer;
    std::atomic<bool> isPaused{false}; // keeps what is stored

    // To be set before the first render. With a device's clock the unit that resamples runs at the device's speed.
    // Without one it is led, by a little, whenever a live producer runs slower or faster than the mixer for long.
    std::shared_ptr<AudioDeviceClock> clock;
    bool followsProducer = false;
    // Frames a second, by which the stamps of what is stored count the host's time at which it is to be heard. 0: it is
    // played as it comes.
    std::atomic<double> stampRate{0};

    // The producer's thread: writes to the buffer. False when that is full, which breaks the sound.
    bool store(const AudioBufferList& list, uint32_t frames, const AudioTimeStamp& time);
    // When, in the host's seconds, the buffer last ran over, or dry while it played; 0 for never.
    double lastBreak() const { return lastBreak_; }

    // Starts the wait for the safety offset anew, with another one.
    void restart(uint32_t safetyOffset);
    uint32_t safetyOffset() const { return safetyOffset_; }

    // The rendering thread: the input callback of `varispeed`.
    AudioStatus render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                       const AudioBufferList& buffers);

    // Frames played, below 0 while waiting; as it is, and as it was when the last render began.
    int64_t frameCounter() const { return frameCounter_; }
    int64_t frameCounterAtRenderStart() const { return frameCounterAtRenderStart_; }

private:
    AudioStatus follow(AudioUnit& varispeed, const AudioTimeStamp& time, uint32_t frames);
    double earliness(const AudioTimeStamp& time);
    double paceOfProducer(uint32_t frames);
    double paceOfStamps(const AudioTimeStamp& time);
    bool isDue(const AudioTimeStamp& time, uint32_t frames);
    void catchUp(double gap, uint32_t frames);
    void waitOrComplain(uint32_t done, uint32_t frames);

    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    std::atomic<uint32_t> safetyOffset_;
    std::atomic<double> lastBreak_{0};
    std::atomic<bool> restartRequested_{false};
    std::atomic<int64_t> frameCounter_, frameCounterAtRenderStart_;

    // The rendering thread's alone.
    std::optional<double> nextExpectedSampleTime_;
    double rate_ = 1;
    uint32_t leastStored_ = UINT32_MAX, watchedFrames_ = 0;
    int slowSlices_ = 0, fastSlices_ = 0; // in a row
    bool isInTime_ = false;               // by its stamps
    SoundSeam seam_;
};

} // namespace vela
