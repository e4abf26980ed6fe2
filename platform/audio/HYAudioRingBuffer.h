#pragma once

#include "platform/audio/AudioBufferList.h"

#include <atomic>

namespace vela {

// The last seconds of a mix, found by sample time. One thread stores, any number fetch; nobody waits. Whoever creates,
// clears or disposes of it makes sure that nobody stores or fetches meanwhile.
struct HYAudioRingBuffer {
    struct TimeBounds {
        std::atomic<int64_t> startTime{0}, endTime{0}; // the end excluded
        std::atomic<uint32_t> updateCounter{0};
    };

    uint8_t** buffers = nullptr; // one for each channel
    int32_t numberChannels = 0;
    int32_t bytesPerFrame = 0;
    int32_t capacityFrames = 0; // a power of two
    int32_t capacityFramesMask = 0;
    int32_t capacityBytes = 0;
    TimeBounds timeBoundsQueue[32];
    std::atomic<uint32_t> timeBoundsQueuePtr{0};
};

enum HYAudioRingBufferResult : int32_t {
    HYAudioRingBufferOk = 0,
    HYAudioRingBufferBadArgument = -50,
    HYAudioRingBufferWayBehind = -2,      // the range ends before the oldest frame
    HYAudioRingBufferSlightlyBehind = -1, // it begins before the oldest frame
    HYAudioRingBufferSlightlyAhead = 1,   // it ends after the newest frame
    HYAudioRingBufferWayAhead = 2,        // it begins after the newest frame
    HYAudioRingBufferTooMuch = 3,         // it holds more than the buffer does
    HYAudioRingBufferNoSnapshot = 4,      // the writer was faster eight times; try again
};

// Room for more than `requestedFrames`, rounded up to a power of two. Null without memory.
HYAudioRingBuffer* HYAudioRingBufferCreate(uint32_t channels, uint32_t bytesPerFrame, uint32_t requestedFrames);
void HYAudioRingBufferClear(HYAudioRingBuffer* ring);
void HYAudioRingBufferDispose(HYAudioRingBuffer* ring);

// Skipped time becomes silence; a time before the last one drops all that was there. Channels that the list lacks get
// the samples of the first.
int32_t HYAudioRingBufferStore(HYAudioRingBuffer* ring, const AudioBufferList* list, uint32_t frames,
                               int64_t startTime);
// Copies nothing unless all of it is there. Another result than 0 after copying: the writer overtook, discard it.
int32_t HYAudioRingBufferFetch(const HYAudioRingBuffer* ring, const AudioBufferList* list, uint32_t frames,
                               int64_t startTime);
int32_t HYAudioRingBufferCheckTimeBounds(const HYAudioRingBuffer* ring, int64_t startTime, int64_t endTime);
int32_t HYAudioRingBufferGetTimeBounds(const HYAudioRingBuffer* ring, int64_t* startTime, int64_t* endTime);

// Host time in seconds.
double HYAudioTime_AbsToSeconds(uint64_t hostTime);

} // namespace vela
