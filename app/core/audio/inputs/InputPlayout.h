#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/SoundSeam.h"
#include "platform/audio/AudioBlockBuffer.h"
#include "platform/audio/AudioUnit.h"
#include "platform/audio/Lateness.h"
#include "platform/frames/SampleBuffer.h"

namespace vela {

// Plays what a producer has stored, exactly as much as the mixer asks for: first silence until the safety offset has
// passed since the first sound came, later silence whenever nothing is there. Sound with a safety offset is live: it is
// heard that much after it came, also when the producer's clock is not the mixer's or either was held up. Stamped sound
// is heard at its own time: its sample times count the host's. The producer's thread writes to `buffer` and may read
// everything.
class InputPlayout {
public:
    static constexpr uint32_t LiveSafetyOffset = 2 * 1024; // frames

    // The safety offset is meant for 48 kHz.
    InputPlayout(size_t bufferBytes, uint32_t safetyOffset, bool isStamped, Ref<HYAudioErrorReporter> reporter,
                 const QString& writerDescription, uint32_t channels = 2);
    ~InputPlayout();

    AudioBlockBuffer buffer;
    std::atomic<bool> isPaused{false}; // keeps what is stored

    // That of what is going to be stored.
    void setSampleRate(double rate);
    // The producer's thread: stores what was pushed, in whatever layout. Channels that it lacks become its last one.
    // Answers how many frames there were; none when there is no room for them, or they can't be read, which is logged.
    uint32_t store(const SampleBuffer& sound, double sampleTime);

    // The rendering thread: the input callback of `varispeed`.
    AudioStatus render(AudioUnit& varispeed, uint32_t& flags, const AudioTimeStamp& time, uint32_t frames,
                       const AudioBufferList& buffers);

    // Frames that were played or left out since the beginning; now, and when the last render began.
    int64_t framesPlayed() const { return played_; }
    int64_t framesPlayedAtRenderStart() const { return playedAtRenderStart_; }

private:
    AudioStatus follow(AudioUnit& varispeed, const AudioTimeStamp& time);
    uint32_t read(const AudioTimeStamp& time, const AudioBufferList& buffers, uint32_t frames);
    uint32_t framesToLeaveOut(const AudioTimeStamp& time, uint32_t frames);
    int64_t framesSinceItCame(const AudioTimeStamp& time);
    void takeUpWhatPiledUp();
    double earliness(const AudioTimeStamp& time);
    double paceOfStamps(const AudioTimeStamp& time);
    bool isDue(const AudioTimeStamp& time, uint32_t frames);
    void waitOrComplain(uint32_t frames);

    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    const bool isStamped_;
    std::atomic<double> sampleRate_{48000};
    std::atomic<uint32_t> safetyOffset_;
    std::atomic<bool> waitChanged_{false};
    std::atomic<int64_t> played_{0}, playedAtRenderStart_{0};

    // The rendering thread's alone.
    uint32_t wait_; // frames of silence that are still to come before sound
    bool hasWaited_ = true;
    uint32_t fullest_ = 0; // frames in store before a render, of late: right after the producer has brought some
    double rate_ = 1;
    bool isInTime_ = false; // by its stamps
    Lateness lateness_;
    const OwnedAudioBufferList leaving_;
    SoundSeam seam_;
};

} // namespace vela
