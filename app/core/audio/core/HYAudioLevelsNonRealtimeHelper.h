#pragma once

#include "app/core/audio/core/HYAudioLevels.h"
#include "platform/audio/AudioBlockBuffer.h"

#include <optional>

namespace vela {

// Meters sound that a player plays, beside the show's mixer. The producer adds what it is about to play; the display
// asks for the levels of the time it shows, so that the meter goes with what is heard. One thread each.
class HYAudioLevelsNonRealtimeHelper {
public:
    // For planar floats of that rate and number of channels, in buffers of at most so many frames.
    HYAudioLevelsNonRealtimeHelper(const AudioStreamDescription& format, uint32_t frameBufferSampleSize);

    bool matchesStreamDescription(const AudioStreamDescription& format) const { return format == format_; }
    bool sufficesFrameBufferSampleSize(uint32_t frames) const { return frameBufferSampleSize_ >= frames; }

    // The time must have a valid sample time.
    void addBufferList(const AudioBufferList& list, const AudioTimeStamp& time);
    // In dB, a value for each channel, scaled by a linear factor. None when there is no sound for that time yet.
    std::optional<std::vector<float>> levelsForTime(const AudioTimeStamp& time, float scalingFactor);

    // Forgets all sound, when playing stops. From the display's thread.
    void clear();
    bool cleared() const { return isClear_; }

private:
    bool measureChunk(const AudioTimeStamp& time);

    const AudioStreamDescription format_;
    const uint32_t frameBufferSampleSize_;
    AudioBlockBuffer buffer_;
    const OwnedAudioBufferList chunk_;
    HYAudioLevels levels_;
    HYAudioLevelsBallisticsFilter ballistics_;
    std::vector<HYAudioMovingAverage> averages_; // by channel
    std::atomic<bool> isClear_{true};
};

} // namespace vela
