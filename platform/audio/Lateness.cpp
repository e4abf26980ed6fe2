#include "platform/audio/Lateness.h"

#include <algorithm>

namespace vela {

namespace {

// All in frames, for 48 kHz; at other rates they last a little longer or shorter.
constexpr uint32_t Slice = 48000;
constexpr double CatchingUp = 2 * 48000; // the time in which the speed alone would make up for what is too much
constexpr double MostDeviation = 1e-3;   // of the speed
constexpr int64_t Leap = 960;            // more than this is left out at once
constexpr uint32_t Soon = 10 * 48000, Calm = 60 * 48000;

} // namespace

uint32_t Lateness::afterRead(int64_t left, uint32_t frames, uint32_t intended) {
    least_ = std::min(least_, left);
    watched_ += frames;
    if (watched_ < Slice) return 0;
    const int64_t wanted = std::max<int64_t>(reserve(intended), 2 * int64_t(frames));
    // Two clocks that are nearly the same may take minutes until a step of one comes before that of the other. Then
    // there is suddenly one step less.
    const int64_t fewest = wanted * 3 / 4, most = std::max<int64_t>(wanted, fewest + frames);
    const int64_t tooMany = least_ - most, missing = std::max<int64_t>(fewest - least_, 0);
    const uint32_t late = tooMany > Leap ? uint32_t(least_ - wanted) : 0;
    const double beyond = late ? 0 : double(tooMany > 0 ? tooMany : -missing);
    speed_ = 1 + std::clamp(beyond / CatchingUp, -MostDeviation, MostDeviation);
    calmFor_ = std::min(calmFor_, Calm) + watched_;
    if (calmFor_ > Calm) halvesMore_ = 0;
    forget();
    return late;
}

void Lateness::ranDry() {
    if (calmFor_ < Soon) halvesMore_ = std::min(halvesMore_ + 1, 2u);
    calmFor_ = 0;
    forget();
}

uint32_t Lateness::afterRead(int64_t left, uint32_t frames) {
    if (usual_) return afterRead(left - *usual_ + 2 * int64_t(frames), frames, 2 * frames);
    least_ = std::min(least_, left);
    watched_ += frames;
    if (watched_ < Slice) return 0;
    usual_ = least_;
    forget();
    return 0;
}

void Lateness::forget() {
    least_ = std::numeric_limits<int64_t>::max();
    watched_ = 0;
}

} // namespace vela
