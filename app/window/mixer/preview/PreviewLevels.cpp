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
    const auto level = [&](size_t channel) {
        const float decibels = levels && !levels->empty() ? (*levels)[std::min(channel, levels->size() - 1)] : NAN;
        return std::isnan(decibels) ? AudioSilenceDecibels : decibels;
    };
    HYAudioMeterValues values;
    values.filteredPeak.heard = {level(0), level(1)};
    return values;
}

} // namespace vela
