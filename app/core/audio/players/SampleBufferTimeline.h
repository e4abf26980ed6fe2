#pragma once

#include "app/core/audio/core/SoundSeam.h"
#include "platform/audio/AudioBufferList.h"
#include "platform/audio/Lateness.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/threads/Published.h"

namespace vela {

// One stretch of playing: sound waits here until a device comes to the time that it carries. Where there is none, it is
// silence. An hour of sound lasts an hour of the host's clock, whatever the device's clock is and however it was held
// up.
class SampleBufferTimeline {
public:
    // Begins with that sound, which is to be heard at the host time; 0: as soon as the device asks.
    SampleBufferTimeline(const SampleBuffer& first, uint64_t hostTime);

    const AudioStreamDescription& format() const { return format_; }
    // How far the device has come.
    MediaTime currentTime() const { return {position_, int32_t(format_.sampleRate)}; }
    // When that time is heard, in ns of the host's clock, for a stretch that began at a host time.
    int64_t hostTimeOf(const MediaTime& time) const;

    // Planar floats in the format of the first. One thread at a time for these two.
    void add(const SampleBufferRef& sound);
    void clear();

    // The device's thread.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);
    // How fast to ask from now on.
    double speed() const { return lateness_.speed(); }

private:
    struct Piece {
        int64_t start, end; // frames
        SampleBufferRef sound;
    };
    using Pieces = std::vector<Piece>;
    int64_t frameAt(const MediaTime& time) const;
    int64_t firstFrame(uint64_t hostTime, uint32_t frames) const;
    bool copy(int64_t from, uint32_t frames, const AudioBufferList& buffers) const;

    const AudioStreamDescription format_;
    const MediaTime start_;
    const uint64_t startHostTime_;
    Published<Pieces> pieces_{std::make_unique<Pieces>()};
    int64_t end_; // of what was added last
    std::atomic<int64_t> position_;

    // The device's thread alone.
    uint64_t begunAt_ = 0; // host time at which `begunFrom_` was asked for
    int64_t begunFrom_ = 0;
    Lateness lateness_;
    SoundSeam seam_;
};

} // namespace vela
