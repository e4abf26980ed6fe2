#include "app/core/audio/core/HYAudioLevelsNonRealtimeHelper.h"

#include "app/core/audio/graph/AudioLog.h"

namespace vela {

namespace {

constexpr uint32_t ChunkFrames = 64;
constexpr size_t KeptBuffers = 10;

} // namespace

HYAudioLevelsNonRealtimeHelper::HYAudioLevelsNonRealtimeHelper(const AudioStreamDescription& format,
                                                               uint32_t frameBufferSampleSize)
    : format_(format),
      frameBufferSampleSize_(frameBufferSampleSize),
      buffer_(size_t(frameBufferSampleSize * sizeof(float) * format.channelsPerFrame * 1.15) * KeptBuffers),
      chunk_(makeAudioBufferList(format.channelsPerFrame, ChunkFrames)),
      levels_(format.channelsPerFrame),
      ballistics_(levels_.channelCount, HYAudioLevels::Decibels, 200, 0.2),
      averages_(levels_.channelCount,
                HYAudioMovingAverage(size_t(double(int(format.sampleRate / ChunkFrames)) * 0.2))) {}

void HYAudioLevelsNonRealtimeHelper::addBufferList(const AudioBufferList& list, const AudioTimeStamp& time) {
    if (!(time.flags & AudioTimeStamp::SampleTimeValid)) {
        velaLog(LogAudio, 1, QStringLiteral("Sample time is invalid!"));
        return;
    }
    if (list.count != format_.channelsPerFrame) return;
    isClear_ = false;
    if (!buffer_.write(list, list[0].byteSize / uint32_t(sizeof(float)), time))
        velaLog(LogAudio, 1, QStringLiteral("Cannot copy to ring buffer! Consumer died?"));
}

std::optional<std::vector<float>> HYAudioLevelsNonRealtimeHelper::levelsForTime(const AudioTimeStamp& time,
                                                                                float scalingFactor) {
    if (!(time.flags & AudioTimeStamp::SampleTimeValid)) {
        velaLog(LogAudio, 1, QStringLiteral("Sample time is invalid!"));
        return std::nullopt;
    }
    levels_ = HYAudioLevels(levels_.channelCount, HYAudioLevels::Decibels, AudioSilenceDecibels);
    AudioTimeStamp reached;
    reached.sampleTime = -1;
    while (time.sampleTime > reached.sampleTime) {
        const uint32_t frames = buffer_.read(chunk_.get(), ChunkFrames, &reached);
        if (frames < ChunkFrames) {
            velaLog(LogAudio, 2,
                    QStringLiteral("Retrieved %1 of %2 samples! Producer died?").arg(frames).arg(ChunkFrames));
            return std::nullopt;
        }
        if (!measureChunk(reached)) return std::nullopt;
    }
    if (scalingFactor != 1) HYAudioLevels_Scale(levels_, scalingFactor);
    return std::vector(levels_.filteredPeak.begin(), levels_.filteredPeak.begin() + levels_.channelCount);
}

// The meter's time is that of the sound: a display that asks for many chunks at once misses no peak.
bool HYAudioLevelsNonRealtimeHelper::measureChunk(const AudioTimeStamp& time) {
    if (logAudioError(HYAudioLevels_CalculateSignalMetrics(*chunk_, ChunkFrames, levels_),
                      "ERROR calculating levels: %1"))
        return false;
    for (uint32_t i = 0; i < levels_.channelCount; ++i) {
        levels_.averagePower[i] = averages_[i].with(levels_.averagePower[i]);
        levels_.rms[i] = 0;
    }
    HYAudioLevels_MagToDB(levels_);
    const auto soundTime = uint64_t(std::max(0.0, time.sampleTime / format_.sampleRate) * 1e9) + 1;
    return !logAudioError(ballistics_.filter(levels_, soundTime), "ERROR filtering levels: %1");
}

void HYAudioLevelsNonRealtimeHelper::clear() {
    if (isClear_.exchange(true)) return;
    buffer_.clear();
    ballistics_.clearWithValue(AudioSilenceDecibels);
    for (auto& average : averages_) average.clear();
}

} // namespace vela
