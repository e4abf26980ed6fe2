#include "app/core/audio/graph/MixFetch.h"

#include "app/core/audio/core/HYAudioDSP.h"
#include "app/core/audio/graph/AudioLog.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <thread>

namespace vela {

namespace {

constexpr double Nap = 0.01; // s between two looks for sound that is to come

// What speaks against the list, or 0. Buffers that are larger than needed are cut to size.
int32_t prepare(const AudioBufferList& list, const AudioStreamDescription* format, double sampleRate,
                uint32_t sampleCount) {
    if (!format) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR: No stream description"));
        return MixFetchFailed;
    }
    if (!format->isPcm() || !format->isFloat() || format->bitsPerChannel != 32 || format->framesPerPacket != 1 ||
        format->channelsPerFrame < 1 || format->channelsPerFrame > 2 || format->sampleRate != sampleRate) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR: Unsupported format"));
        return MixFetchUnsupportedFormat;
    }
    const bool fits =
        format->isPlanar() ? list.count >= 2 && list[0].channels == 1 : list.count == 1 && list[0].channels == 2;
    if (!fits) {
        velaLog(LogAudio, 1,
                QStringLiteral("ERROR: Buffer list is not configured for %1 audio")
                    .arg(format->isPlanar() ? "non-interleaved" : "interleaved 2ch"));
        return MixFetchWrongList;
    }
    const uint64_t needed = uint64_t(sampleCount) * list[0].channels * sizeof(float);
    for (const auto& buffer : list) {
        if (buffer.byteSize < needed) {
            velaLog(LogAudio, 1, QStringLiteral("ERROR: Buffer list too small for number of requested samples"));
            AudioBufferListMakeBuffersSilent(list);
            return MixFetchFailed;
        }
    }
    for (auto& buffer : list) buffer.byteSize = uint32_t(needed);
    return MixFetchOk;
}

int32_t fetchResult(int32_t ringResult) {
    switch (ringResult) {
    case HYAudioRingBufferOk:
        return MixFetchOk;
    case HYAudioRingBufferWayBehind:
    case HYAudioRingBufferSlightlyBehind:
        return MixFetchTooOld;
    case HYAudioRingBufferSlightlyAhead:
    case HYAudioRingBufferWayAhead:
        return MixFetchNotRendered;
    default:
        return MixFetchFailed;
    }
}

// Two channels of a list from some frame on.
struct Part {
    Part(const AudioBufferList& list, uint32_t first, uint32_t frames) {
        for (uint32_t i = 0; i < 2; ++i) buffers[i] = {1, frames * uint32_t(sizeof(float)), list[i].samples() + first};
    }
    AudioBufferList list() { return {2, buffers.data()}; }
    std::array<AudioBuffer, 2> buffers;
};

} // namespace

int32_t MixFetch::fill(const AudioBufferList& list, const AudioStreamDescription* format,
                       uint64_t recordingStartHostTime, uint64_t sampleOffset, uint32_t sampleCount,
                       double maxFetchTime) const {
    if (const int32_t refused = prepare(list, format, sampleRate_, sampleCount)) return refused;
    const uint64_t firstHostTime = clock_.firstHostTime;
    if (!ring_ || !firstHostTime) {
        AudioBufferListMakeBuffersSilent(list);
        return MixFetchOk;
    }
    const double sinceFirst = (double(int64_t(recordingStartHostTime - firstHostTime)) * sampleRate_) / 1e9;
    const int64_t start = int64_t(std::llround(sinceFirst)) + int64_t(sampleOffset);
    const auto missing = uint32_t(std::clamp<int64_t>(-start, 0, sampleCount));
    if (missing)
        velaLog(LogAudio, 3,
                QStringLiteral("Starting audio output with silencing %1 missing audio samples and fetching %2 samples")
                    .arg(missing)
                    .arg(sampleCount - missing));
    const int32_t result =
        fill(list, *format, std::max<int64_t>(start, 0), missing, sampleCount - missing, maxFetchTime);
    if (result) AudioBufferListMakeBuffersSilent(list);
    return fetchResult(result);
}

int32_t MixFetch::fill(const AudioBufferList& list, const AudioStreamDescription& format, int64_t startTime,
                       uint32_t missing, uint32_t count, double maxFetchTime) const {
    if (!ring_ || !count) {
        AudioBufferListMakeBuffersSilent(list);
        return HYAudioRingBufferOk;
    }
    const auto own = format.isPlanar() ? nullptr : makeAudioBufferList(2, missing + count);
    if (!format.isPlanar() && !own) return HYAudioRingBufferBadArgument;
    const AudioBufferList& work = own ? *own : list;
    AudioBufferListMakeBuffersSilent(work);
    Part part(work, missing, count);
    const int32_t result = fetch(part.list(), count, startTime, maxFetchTime);
    if (own) HYAudioDSP_Interleave(work, list, missing + count);
    return result;
}

int32_t MixFetch::fetch(const AudioBufferList& into, uint32_t frames, int64_t startTime, double maxFetchTime) const {
    logBounds(4, startTime, frames, "");
    const int32_t result = HYAudioRingBufferFetch(ring_.get(), &into, frames, startTime);
    switch (result) {
    case HYAudioRingBufferOk:
        return result;
    case HYAudioRingBufferSlightlyBehind:
        return fetchRest(into, frames, startTime);
    case HYAudioRingBufferSlightlyAhead:
    case HYAudioRingBufferWayAhead:
        return waitFor(into, frames, startTime, maxFetchTime);
    case HYAudioRingBufferWayBehind:
        logBounds(1, startTime, frames, "WayBehind");
        break;
    default:
        logBounds(2, startTime, frames, "Overload");
        break;
    }
    AudioBufferListMakeBuffersSilent(into); // the copy may have been overtaken
    return result;
}

// The beginning has been overwritten already.
int32_t MixFetch::fetchRest(const AudioBufferList& into, uint32_t frames, int64_t startTime) const {
    int64_t available = 0;
    HYAudioRingBufferGetTimeBounds(ring_.get(), &available, nullptr);
    AudioBufferListMakeBuffersSilent(into);
    const int64_t lost = available - startTime;
    if (lost <= 0 || lost >= frames) return HYAudioRingBufferWayBehind;
    velaLog(LogAudio, 1, QStringLiteral("HYAudioRingBufferError: %1").arg(int(HYAudioRingBufferSlightlyBehind)));
    const auto rest = frames - uint32_t(lost);
    Part part(into, uint32_t(lost), rest);
    const AudioBufferList list = part.list();
    const int32_t result = HYAudioRingBufferFetch(ring_.get(), &list, rest, available);
    if (result) {
        AudioBufferListMakeBuffersSilent(into);
        velaLog(LogAudio, 1, QStringLiteral("HYAudioRingBufferError2: %1").arg(result));
    }
    return result;
}

int32_t MixFetch::waitFor(const AudioBufferList& into, uint32_t frames, int64_t startTime, double maxFetchTime) const {
    int32_t result = HYAudioRingBufferWayAhead;
    const long tries = maxFetchTime > 0 ? std::lround(maxFetchTime / Nap) : 0;
    for (long i = 0; i < tries && (result == HYAudioRingBufferWayAhead || result == HYAudioRingBufferSlightlyAhead);
         ++i) {
        velaLog(LogAudio, i < 4 ? 3 : 2,
                QStringLiteral("Waiting%1 for Audio to become available for frame %2. Try #%3")
                    .arg(i < 4 ? "" : " long")
                    .arg(startTime)
                    .arg(i));
        std::this_thread::sleep_for(std::chrono::duration<double>(Nap));
        result = HYAudioRingBufferFetch(ring_.get(), &into, frames, startTime);
    }
    if (result && tries) {
        velaLog(LogAudio, 1,
                QStringLiteral("Timed out waiting for Audio to become available for frame %1. Error:%2")
                    .arg(startTime)
                    .arg(result));
        logBounds(2, startTime, frames, "WayAhead");
    }
    return result;
}

void MixFetch::logBounds(int level, int64_t startTime, uint32_t frames, const char* error) const {
    if (!logs(LogAudio, level)) return;
    int64_t start = 0, end = 0;
    HYAudioRingBufferGetTimeBounds(ring_.get(), &start, &end);
    velaLog(LogAudio, level,
            QStringLiteral("HYAudioRingBuffer: start time: %1 end time: %2, requested start time: %3 end time: %4 %5")
                .arg(start)
                .arg(end)
                .arg(startTime)
                .arg(startTime + frames - 1)
                .arg(QLatin1String(error)));
}

} // namespace vela
