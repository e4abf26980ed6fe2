#include "app/window/mixer/preview/PreviewLevels.h"

#include "platform/media/PreviewPlayer.h"
#include "platform/threads/HostClock.h"

namespace vela {

static AudioTimeStamp stampOf(int64_t sampleTime) {
    return {.sampleTime = double(sampleTime), .flags = AudioTimeStamp::SampleTimeValid};
}

void PreviewLevels::playerTapProcess(const AudioBufferList& buffers, const AudioStreamDescription& format,
                                     uint32_t frames) {
    HYAudioDSP_Scale(buffers, buffers, frames, gain);
    std::lock_guard lock(mutex_);
    if (lastRead_ == 0) return; // nobody would take it out
    if (!levelsHelper_ || !levelsHelper_->matchesStreamDescription(format))
        levelsHelper_ = std::make_unique<HYAudioLevelsNonRealtimeHelper>(format, PreviewPlayer::MaximumSoundFrames);
    sampleRate_ = format.sampleRate;
    levelsHelper_->addBufferList(buffers, stampOf(sampleTime_));
    sampleTime_ += frames;
}

std::optional<std::vector<float>> PreviewLevels::levelsNow(float volume) {
    constexpr int64_t reserve = 128; // the helper reads whole chunks
    const double now = hostSeconds(), before = std::exchange(lastRead_, now);
    const int64_t target = readSampleTime_ + int64_t((before > 0 ? now - before : 0) * sampleRate_);
    if (!levelsHelper_ || sampleTime_ < target + reserve) return std::nullopt;
    readSampleTime_ = target;
    return levelsHelper_->levelsForTime(stampOf(target), volume);
}

HYAudioMeterValues PreviewLevels::read(bool isPlaying, float volume) {
    std::lock_guard lock(mutex_);
    if (!isPlaying) {
        if (levelsHelper_) levelsHelper_->clear();
        sampleTime_ = readSampleTime_ = 0;
        lastRead_ = 0;
    }
    const auto levels = isPlaying ? levelsNow(volume) : std::nullopt;
    HYAudioMeterValues values;
    for (size_t i = 0; i < values.levels.size(); ++i) {
        const float level = levels && !levels->empty() ? (*levels)[i % 2 % levels->size()] : NAN;
        values.levels[i] = std::isnan(level) ? AudioSilenceDecibels : level;
    }
    return values;
}

} // namespace vela
