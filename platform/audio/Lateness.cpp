#include "platform/audio/Lateness.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

// All in frames, for 48 kHz; at other rates they last a little longer or shorter.
constexpr uint32_t Slice = 48000;
constexpr double CatchingUp = 4 * 48000; // the time in which the speed alone would make up for what is too much
constexpr double MostDeviation = 1e-3;   // of the speed
constexpr double Slack = 48;             // off by less is no reason to change it, so that most sound passes as it is
constexpr int64_t Leap = 960;            // more than this is left out at once
constexpr uint32_t Soon = 10 * 48000, Calm = 60 * 48000;

} // namespace

int64_t framesBetween(uint64_t from, uint64_t to, double sampleRate) {
    return std::llround(double(int64_t(to - from)) / 1e9 * sampleRate);
}

// The mean is hardly moved by a single delay. Where much is always brought or asked for at once, it takes more of a
// reserve, and so every read has to find what it needs and a quarter of the reserve.
uint32_t Lateness::follow(int64_t behind, uint32_t frames, uint32_t intended) {
    least_ = std::min(least_, behind);
    sum_ += behind;
    ++reads_;
    watched_ += frames;
    if (watched_ < Slice) return 0;
    const int64_t wanted = reserve(intended), tooFar = std::min(sum_ / reads_ - wanted, least_ - frames - wanted / 4);
    const uint32_t late = least_ - wanted > Leap ? uint32_t(least_ - wanted) : 0;
    const bool isInTime = std::abs(double(tooFar)) < (speed_ == 1 ? Slack : Slack / 10);
    speed_ = 1 + std::clamp(late || isInTime ? 0 : double(tooFar) / CatchingUp, -MostDeviation, MostDeviation);
    calmFor_ = std::min(calmFor_, Calm) + watched_;
    if (calmFor_ > Calm) halvesMore_ = 0;
    forget();
    return late;
}

void Lateness::ranDry() {
    if (calmFor_ < Soon) halvesMore_ = std::min(halvesMore_ + 1, 3u);
    calmFor_ = 0;
    forget();
}

uint32_t Lateness::follow(int64_t behind, uint32_t frames) {
    const uint32_t reserve = 4 * frames; // whatever its size, as it is measured from there
    if (usual_) return follow(behind - *usual_ + reserve, frames, reserve);
    sum_ += behind;
    ++reads_;
    watched_ += frames;
    if (watched_ < Slice) return 0;
    usual_ = sum_ / reads_;
    forget();
    return 0;
}

void Lateness::forget() {
    least_ = std::numeric_limits<int64_t>::max();
    sum_ = reads_ = watched_ = 0;
}

} // namespace vela
