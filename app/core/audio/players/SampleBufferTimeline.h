#pragma once

#include "platform/audio/AudioBufferList.h"
#include "platform/frames/SampleBuffer.h"
#include "platform/threads/Published.h"

namespace vela {

// One stretch of playing: sound waits here until a device comes to the time that it carries. Where there is none, it is
// silence.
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
    // How fast to ask from now on, so that an hour of sound lasts an hour of the host's clock.
    double speed() const { return speed_; }

private:
    struct Piece {
        int64_t start, end; // frames
        SampleBufferRef sound;
    };
    using Pieces = std::vector<Piece>;
    int64_t frameAt(const MediaTime& time) const;
    void follow(uint64_t hostTime, int64_t frame);

    const AudioStreamDescription format_;
    const MediaTime start_;
    const uint64_t startHostTime_;
    Published<Pieces> pieces_{std::make_unique<Pieces>()};
    int64_t end_; // of what was added last
    std::atomic<int64_t> position_;

    // The device's thread alone.
    bool hasBegun_ = false;
    uint64_t followedSince_ = 0; // host time at which `followedFrom_` was due
    int64_t followedFrom_ = 0;
    double speed_ = 1;
};

} // namespace vela
