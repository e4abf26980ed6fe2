#include "platform/audio/AudioDevices.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr double Memory = 60;      // s after which a measurement counts a third
constexpr double Doubt = 4;        // s²: how far measurements must be spread until they outweigh the first guess
constexpr double LongestPause = 5; // s; after a longer one the device did not run through, and measuring starts anew
constexpr double MostDeviation = 2e-3;
constexpr double Jump = 3e-3; // s; a device that is further from where it should be had stood still

} // namespace

void AudioDeviceClock::measure(const void* stream, double nominalRate, uint64_t hostTime, double frames) {
    const void* nobody = nullptr;
    if (stream_ != stream && !stream_.compare_exchange_strong(nobody, stream)) return;
    publish(hostTime, frames);
    if (nominal_ != nominalRate) startTime_ = 0;
    nominal_ = nominalRate;
    double seconds = startTime_ ? double(int64_t(hostTime - startTime_)) / 1e9 : 0;
    double beyond = frames - firstFrames_ - seconds * believed_;
    const double passed = seconds - lastSeconds_;
    const bool hasJumped = std::abs(beyond - lastBeyond_) > nominal_ * (Jump + passed * MostDeviation);
    if (!startTime_ || passed > LongestPause || passed < 0 || hasJumped) {
        startTime_ = hostTime;
        believed_ = nominal_ * rateScalar(); // what was found out before is the best guess
        firstFrames_ = frames;
        weight_ = meanTime_ = meanBeyond_ = timeSquares_ = products_ = 0;
        seconds = lastSeconds_ = beyond = 0;
    }
    lastBeyond_ = beyond;
    const double kept = std::exp((lastSeconds_ - seconds) / Memory);
    lastSeconds_ = seconds;
    weight_ = weight_ * kept + 1;
    const double fromTime = seconds - meanTime_, fromBeyond = beyond - meanBeyond_;
    meanTime_ += fromTime / weight_;
    meanBeyond_ += fromBeyond / weight_;
    timeSquares_ = timeSquares_ * kept + fromTime * (seconds - meanTime_);
    products_ = products_ * kept + fromTime * (beyond - meanBeyond_);
    const double slope = products_ / (timeSquares_ + Doubt * weight_);
    const double scalar = std::clamp((believed_ + slope) / nominal_, 1 - MostDeviation, 1 + MostDeviation);
    scalar_.store(scalar, std::memory_order_relaxed);
}

void AudioDeviceClock::stop(const void* stream) {
    if (stream_ != stream) return;
    publish(0, 0);
    startTime_ = 0;
    stream_ = nullptr;
}

void AudioDeviceClock::publish(uint64_t hostTime, double sampleTime) {
    version_.fetch_add(1);
    hostTime_.store(hostTime);
    sampleTime_.store(sampleTime);
    version_.fetch_add(1);
}

bool AudioDeviceClock::now(AudioTimeStamp& time) const {
    for (int tries = 0; tries < 100; ++tries) {
        const uint32_t version = version_.load();
        time.hostTime = hostTime_.load();
        time.sampleTime = sampleTime_.load();
        if (version % 2 == 0 && version_.load() == version) break;
    }
    time.rateScalar = rateScalar();
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid | AudioTimeStamp::RateScalarValid;
    return time.hostTime != 0;
}

} // namespace vela
