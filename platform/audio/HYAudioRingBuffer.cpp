#include "platform/audio/HYAudioRingBuffer.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#ifdef __SANITIZE_THREAD__
extern "C" void AnnotateIgnoreReadsBegin(const char* file, int line);
extern "C" void AnnotateIgnoreReadsEnd(const char* file, int line);
#else
#define AnnotateIgnoreReadsBegin(file, line)
#define AnnotateIgnoreReadsEnd(file, line)
#endif

namespace vela {

namespace {

constexpr uint32_t BoundsMask = 31;

void publishBounds(HYAudioRingBuffer* ring, int64_t start, int64_t end) {
    const uint32_t next = ring->timeBoundsQueuePtr.load(std::memory_order_relaxed) + 1;
    auto& bounds = ring->timeBoundsQueue[next & BoundsMask];
    bounds.updateCounter.store(next - 1, std::memory_order_relaxed); // a late reader of the old entry sees it go
    bounds.startTime.store(start, std::memory_order_release);
    bounds.endTime.store(end, std::memory_order_release);
    bounds.updateCounter.store(next, std::memory_order_release);
    ring->timeBoundsQueuePtr.exchange(next); // whole barrier: frames are overwritten only after the start has moved
}

// Calls `move(offset in the ring, offset in the run, bytes)` for the one or two pieces in which a run lies.
template <typename Move> void forPieces(const HYAudioRingBuffer* ring, int64_t start, int64_t frames, Move move) {
    const auto offset = size_t(start & ring->capacityFramesMask) * ring->bytesPerFrame;
    const auto bytes = size_t(frames) * ring->bytesPerFrame;
    const size_t first = std::min(bytes, size_t(ring->capacityBytes) - offset);
    move(offset, size_t(0), first);
    if (bytes > first) move(size_t(0), first, bytes - first);
}

} // namespace

HYAudioRingBuffer* HYAudioRingBufferCreate(uint32_t channels, uint32_t bytesPerFrame, uint32_t requestedFrames) {
    auto* memory = std::calloc(1, sizeof(HYAudioRingBuffer));
    if (!memory) {
        std::printf("Allocating audio ring buffer struct failed.");
        return nullptr;
    }
    auto* ring = new (memory) HYAudioRingBuffer;
    uint64_t capacity = 1;
    while (capacity <= requestedFrames) capacity *= 2;
    const uint64_t bytes = capacity * bytesPerFrame;
    const size_t table = (channels * sizeof(uint8_t*) + 63) / 64 * 64;
    auto* data = bytes && channels && bytes <= INT32_MAX
                     ? static_cast<uint8_t*>(std::calloc(1, table + size_t(channels) * bytes))
                     : nullptr;
    if (!data) {
        std::printf("Allocating audio ring buffer failed.");
        std::free(ring);
        return nullptr;
    }
    // The system hands out memory when it is first written to. That must not happen to the thread that stores.
    for (size_t at = 0; at < size_t(channels) * bytes; at += 4096) static_cast<volatile uint8_t*>(data)[at] = 0;
    ring->buffers = reinterpret_cast<uint8_t**>(data);
    for (uint32_t i = 0; i < channels; ++i) ring->buffers[i] = data + table + i * bytes;
    ring->numberChannels = int32_t(channels);
    ring->bytesPerFrame = int32_t(bytesPerFrame);
    ring->capacityFrames = int32_t(capacity);
    ring->capacityFramesMask = int32_t(capacity - 1);
    ring->capacityBytes = int32_t(bytes);
    return ring;
}

void HYAudioRingBufferClear(HYAudioRingBuffer* ring) {
    if (!ring) return;
    for (auto& bounds : ring->timeBoundsQueue) {
        bounds.startTime = 0;
        bounds.endTime = 0;
        bounds.updateCounter = 0;
    }
    ring->timeBoundsQueuePtr = 0;
}

void HYAudioRingBufferDispose(HYAudioRingBuffer* ring) {
    if (!ring) return;
    std::free(ring->buffers);
    std::free(ring);
}

int32_t HYAudioRingBufferStore(HYAudioRingBuffer* ring, const AudioBufferList* list, uint32_t frames,
                               int64_t startTime) {
    if (!ring || !list || !list->count) return HYAudioRingBufferBadArgument;
    if (frames > uint32_t(ring->capacityFrames)) return HYAudioRingBufferTooMuch;
    const auto& current = ring->timeBoundsQueue[ring->timeBoundsQueuePtr.load(std::memory_order_relaxed) & BoundsMask];
    int64_t start = current.startTime.load(std::memory_order_relaxed);
    int64_t end = current.endTime.load(std::memory_order_relaxed);
    const int64_t endTime = startTime + frames;
    if (startTime < end) {
        start = end = startTime;
        publishBounds(ring, start, end);
    } else if (endTime - start > ring->capacityFrames) {
        start = endTime - ring->capacityFrames;
        end = std::max(start, end);
        publishBounds(ring, start, end);
    }
    for (int32_t channel = 0; channel < ring->numberChannels; ++channel) {
        uint8_t* to = ring->buffers[channel];
        const auto* from = static_cast<const uint8_t*>((*list)[uint32_t(channel) < list->count ? channel : 0].data);
        if (startTime > end)
            forPieces(ring, end, startTime - end, [&](size_t at, size_t, size_t n) { std::memset(to + at, 0, n); });
        forPieces(ring, startTime, frames, [&](size_t at, size_t i, size_t n) { std::memcpy(to + at, from + i, n); });
    }
    publishBounds(ring, start, endTime);
    return HYAudioRingBufferOk;
}

int32_t HYAudioRingBufferFetch(const HYAudioRingBuffer* ring, const AudioBufferList* list, uint32_t frames,
                               int64_t startTime) {
    if (!ring || !list || list->count > uint32_t(ring->numberChannels)) return HYAudioRingBufferBadArgument;
    if (int32_t result = HYAudioRingBufferCheckTimeBounds(ring, startTime, startTime + frames)) return result;
    // The copying may be overtaken, which the check below finds out. The thread sanitizer would take it for a fault.
    AnnotateIgnoreReadsBegin(__FILE__, __LINE__);
    for (uint32_t i = 0; i < list->count; ++i) {
        auto* to = static_cast<uint8_t*>((*list)[i].data);
        const uint8_t* from = ring->buffers[i];
        forPieces(ring, startTime, frames, [&](size_t at, size_t j, size_t n) { std::memcpy(to + j, from + at, n); });
        (*list)[i].byteSize = frames * uint32_t(ring->bytesPerFrame);
    }
    AnnotateIgnoreReadsEnd(__FILE__, __LINE__);
    std::atomic_thread_fence(std::memory_order_acquire); // the check below must not come before the copying
    return HYAudioRingBufferCheckTimeBounds(ring, startTime, startTime + frames);
}

int32_t HYAudioRingBufferCheckTimeBounds(const HYAudioRingBuffer* ring, int64_t startTime, int64_t endTime) {
    int64_t start, end;
    if (int32_t result = HYAudioRingBufferGetTimeBounds(ring, &start, &end)) return result;
    if (startTime < start) {
        if (endTime > end) return HYAudioRingBufferTooMuch;
        return endTime < start ? HYAudioRingBufferWayBehind : HYAudioRingBufferSlightlyBehind;
    }
    if (endTime <= end) return HYAudioRingBufferOk;
    return startTime > end ? HYAudioRingBufferWayAhead : HYAudioRingBufferSlightlyAhead;
}

int32_t HYAudioRingBufferGetTimeBounds(const HYAudioRingBuffer* ring, int64_t* startTime, int64_t* endTime) {
    if (!ring) return HYAudioRingBufferBadArgument;
    const uint32_t current = ring->timeBoundsQueuePtr.load(std::memory_order_acquire);
    const auto& bounds = ring->timeBoundsQueue[current & BoundsMask];
    for (int tries = 0; tries < 8; ++tries) {
        const int64_t start = bounds.startTime.load(std::memory_order_acquire);
        const int64_t end = bounds.endTime.load(std::memory_order_acquire);
        if (startTime) *startTime = start;
        if (endTime) *endTime = end;
        if (bounds.updateCounter.load(std::memory_order_acquire) == current) return HYAudioRingBufferOk;
    }
    return HYAudioRingBufferNoSnapshot;
}

double HYAudioTime_AbsToSeconds(uint64_t hostTime) {
    return double(hostTime) / 1e9;
}

} // namespace vela
