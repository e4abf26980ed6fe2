#pragma once

#include "app/core/audio/graph/MixClock.h"
#include "platform/audio/HYAudioRingBuffer.h"
#include "platform/frames/AudioFormat.h"

namespace vela {

// How a consumer's request for a stretch of a mix went.
enum MixFetchResult : int32_t {
    MixFetchOk = 0,
    MixFetchFailed = 1,
    MixFetchTooOld = 2,
    MixFetchNotRendered = 3, // not even after waiting
    MixFetchUnsupportedFormat = 4,
    MixFetchWrongList = -50
};

// Reads mixes for consumers that know the host's time, in their own layout. It may wait, but never for a lock.
class MixFetch {
public:
    // A null ring is a mix without sound.
    MixFetch(std::shared_ptr<HYAudioRingBuffer> ring, const MixClock& clock, double sampleRate)
        : ring_(std::move(ring)), clock_(clock), sampleRate_(sampleRate) {}

    // Fills the list with what the mix played `sampleOffset` frames after the host time; what lies before the engine's
    // start is silence, and so is everything after an answer other than 0. `maxFetchTime` seconds may be spent waiting
    // for sound that is not rendered yet.
    int32_t fill(const AudioBufferList& list, const AudioStreamDescription* format, uint64_t recordingStartHostTime,
                 uint64_t sampleOffset, uint32_t sampleCount, double maxFetchTime) const;

    // Fetches by the engine's sample time, behind `missing` frames of silence. Answers a HYAudioRingBufferResult.
    int32_t fill(const AudioBufferList& list, const AudioStreamDescription& format, int64_t startTime, uint32_t missing,
                 uint32_t count, double maxFetchTime) const;

private:
    int32_t fetch(const AudioBufferList& into, uint32_t frames, int64_t startTime, double maxFetchTime) const;
    int32_t fetchRest(const AudioBufferList& into, uint32_t frames, int64_t startTime) const;
    int32_t waitFor(const AudioBufferList& into, uint32_t frames, int64_t startTime, double maxFetchTime) const;
    void logBounds(int level, int64_t startTime, uint32_t frames, const char* error) const;

    const std::shared_ptr<HYAudioRingBuffer> ring_;
    const MixClock& clock_;
    const double sampleRate_;
};

} // namespace vela
