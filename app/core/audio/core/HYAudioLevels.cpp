#include "app/core/audio/core/HYAudioLevels.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace vela {

namespace {

constexpr std::array Fields{&HYAudioLevels::peak, &HYAudioLevels::filteredPeak, &HYAudioLevels::averagePower,
                            &HYAudioLevels::rms};

std::span<float> used(HYAudioLevels& levels, HYAudioLevels::Values HYAudioLevels::*field) {
    return std::span(levels.*field).first(levels.channelCount);
}

size_t buffersIn(double seconds, double sampleRate, uint32_t bufferFrames) {
    return size_t(std::floor(sampleRate / bufferFrames * seconds));
}

// Moves one level towards the new value. A peak that was not reached yet stays the target until it is.
float approach(float value, float& target, float output, float rise, float fall) {
    const float lower = std::max(value, output - fall);
    if (value > target) {
        target = value;
        return value >= output ? std::min(value, output + rise) : lower;
    }
    if (target <= output) {
        target = value;
        return lower;
    }
    if (output + rise < target) return output + rise;
    return std::exchange(target, value);
}

} // namespace

HYAudioLevels::HYAudioLevels(uint32_t channels, Scale scale, float value)
    : channelCount(std::min(channels, MostChannels)), scale(scale) {
    HYAudioLevelsClearWithValue(*this, value);
}

void HYAudioLevelsClearWithValue(HYAudioLevels& levels, float value) {
    for (const auto field : Fields) (levels.*field).fill(value);
}

AudioStatus HYAudioLevels_CalculateSignalMetrics(const AudioBufferList& list, uint32_t frames, HYAudioLevels& levels) {
    const uint32_t channels = levels.channelCount;
    if (!channels || std::min(list.count, HYAudioLevels::MostChannels) != channels) return AudioBadArgument;
    const AudioStatus status =
        HYAudioDSP_Measure(list, frames, channels, levels.peak.data(), levels.averagePower.data());
    if (status) return status;
    for (uint32_t i = 0; i < channels; ++i) {
        levels.filteredPeak[i] = levels.peak[i];
        levels.rms[i] = std::sqrt(levels.averagePower[i]);
    }
    levels.scale = HYAudioLevels::Linear;
    return AudioOk;
}

AudioStatus HYAudioLevels_MagToDB(HYAudioLevels& levels) {
    if (!levels.channelCount) return AudioBadArgument;
    if (levels.scale == HYAudioLevels::Decibels) return AudioOk;
    for (const auto field : Fields)
        for (float& value : levels.*field) value = HYAudioDSP_MagToDecibelWithLowerLimit(value, AudioSilenceDecibels);
    levels.scale = HYAudioLevels::Decibels;
    return AudioOk;
}

AudioStatus HYAudioLevels_Scale(HYAudioLevels& levels, float factor) {
    for (const auto field : Fields) {
        if (levels.scale == HYAudioLevels::Decibels)
            HYAudioDSP_DecibelsScaled(used(levels, field), factor);
        else
            for (float& value : used(levels, field)) value *= factor;
    }
    return AudioOk;
}

AudioStatus HYAudioLevels_Add(HYAudioLevels& levels, const HYAudioLevels& other) {
    if (other.channelCount > levels.channelCount) return AudioBadArgument;
    for (const auto field : Fields)
        for (uint32_t i = 0; i < other.channelCount; ++i) (levels.*field)[i] += (other.*field)[i];
    return AudioOk;
}

float HYAudioMovingAverage::with(float value) {
    if (values_.empty()) return value;
    sum_ += double(value) - values_[index_];
    values_[index_] = value;
    if (++index_ == values_.size()) {
        index_ = 0;
        sum_ = std::accumulate(values_.begin(), values_.end(), 0.0); // so that nothing adds up
    }
    return float(std::max(0.0, sum_) / double(values_.size()));
}

void HYAudioMovingAverage::clear() {
    std::fill(values_.begin(), values_.end(), 0.0f);
    index_ = 0;
    sum_ = 0;
}

HYAudioLevelsBallisticsFilter::HYAudioLevelsBallisticsFilter(uint32_t channels, HYAudioLevels::Scale scale,
                                                             double attack, double release)
    : attack_(std::max(0.0, attack)),
      release_(std::max(0.0, release)),
      target_(channels, scale, scale == HYAudioLevels::Decibels ? AudioSilenceDecibels : 0),
      output_(target_) {}

AudioStatus HYAudioLevelsBallisticsFilter::filter(HYAudioLevels& levels, uint64_t hostTime) {
    if (levels.scale != output_.scale || levels.channelCount != output_.channelCount) return AudioBadArgument;
    const double elapsed = lastHostTime_ && hostTime > lastHostTime_ ? double(hostTime - lastHostTime_) / 1e9 : 0;
    lastHostTime_ = hostTime;
    const double fullScale = output_.scale == HYAudioLevels::Decibels ? -AudioSilenceDecibels : 1;
    const auto rise = float(attack_ * fullScale * elapsed), fall = float(release_ * fullScale * elapsed);
    for (const auto field : {&HYAudioLevels::filteredPeak, &HYAudioLevels::averagePower, &HYAudioLevels::rms})
        for (uint32_t i = 0; i < levels.channelCount; ++i)
            (levels.*field)[i] = (output_.*field)[i] =
                approach((levels.*field)[i], (target_.*field)[i], (output_.*field)[i], rise, fall);
    return AudioOk;
}

void HYAudioLevelsBallisticsFilter::clearWithValue(float value) {
    lastHostTime_ = 0;
    HYAudioLevelsClearWithValue(target_, value);
    HYAudioLevelsClearWithValue(output_, value);
}

AudioLevelMeter::AudioLevelMeter(double sampleRate, uint32_t bufferFrames, uint32_t channels)
    : short_(channels, HYAudioMovingAverage(buffersIn(0.2, sampleRate, bufferFrames))),
      long_(channels, HYAudioMovingAverage(buffersIn(0.6, sampleRate, bufferFrames))),
      ballistics_(channels, HYAudioLevels::Decibels, 200, 0.2) {}

AudioStatus AudioLevelMeter::measure(const AudioBufferList& list, uint32_t frames, uint64_t hostTime,
                                     HYAudioLevels& levels) {
    AudioStatus status = HYAudioLevels_CalculateSignalMetrics(list, frames, levels);
    if (!status) {
        for (uint32_t i = 0; i < levels.channelCount; ++i) {
            levels.averagePower[i] = short_[i].with(levels.averagePower[i]);
            levels.rms[i] = std::sqrt(long_[i].with(levels.averagePower[i]));
        }
        HYAudioLevels_MagToDB(levels);
        status = ballistics_.filter(levels, hostTime);
    }
    if (status) {
        levels.scale = HYAudioLevels::Decibels;
        HYAudioLevelsClearWithValue(levels, AudioSilenceDecibels);
    }
    return status;
}

} // namespace vela
