#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/SoundSeam.h"
#include "platform/audio/AudioBlockBuffer.h"
#include "platform/audio/AudioUnit.h"
#include "platform/audio/Lateness.h"

namespace vela {

// Plays what a producer has stored, exactly as much as the mixer asks for: first silence until the safety offset has
// passed since the first sound came, later silence whenever nothing is there. Sound with a safety offset is live: it is
// heard that much after it came, also when the producer's clock is not the mixer's or either was held up. Or, once the
// rate of the stamps is known, all of it is heard at its own time. The producer's thread writes to `buffer` and may
// read everything.
class InputPlayout {
public:
    InputPlayout(size_t bufferBytes, uint32_t safetyOffset, Ref<HYAudioErrorReporter> reporter,
                 const QString& writerDescription);
    ~InputPlayout();

    AudioBlockBuffer buffer;
    std::atomic<bool> isPaused{false}; // keeps what is stored

    // Frames a second, by which the stamps of what is stored count the host's time at which it is to be heard. 0: it is
    // played as it comes.
    std::atomic<double> stampRate{0};

    // Starts the wait for the safety offset anew, with another one.
    void restart(uint32_t safetyOffset);
    uint32_t safetyOffset() const { return safetyOffset_; }

    // The rendering thread: the input callback of `varispeed`.
    AudioStatus render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                       const AudioBufferList& buffers);

    // Frames that were played or left out since the beginning; now, and when the last render began.
    int64_t framesPlayed() const { return played_; }
    int64_t framesPlayedAtRenderStart() const { return playedAtRenderStart_; }

private:
    AudioStatus follow(AudioUnit& varispeed, const AudioTimeStamp& time);
    uint32_t read(const AudioBufferList& buffers, uint32_t frames);
    void takeUpWhatPiledUp();
    double earliness(const AudioTimeStamp& time);
    double paceOfStamps(const AudioTimeStamp& time);
    bool isDue(const AudioTimeStamp& time, uint32_t frames);
    void waitOrComplain(uint32_t done, uint32_t frames);

    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    std::atomic<uint32_t> safetyOffset_;
    std::atomic<bool> restartRequested_{false};
    std::atomic<int64_t> played_{0}, playedAtRenderStart_{0};

    // The rendering thread's alone.
    uint32_t wait_; // frames of silence that are still to come before sound
    double rate_ = 1;
    bool isInTime_ = false; // by its stamps
    Lateness lateness_;
    uint32_t late_ = 0; // frames to be left out
    const OwnedAudioBufferList leaving_;
    SoundSeam seam_;
};

} // namespace vela
