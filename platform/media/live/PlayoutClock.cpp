#include "media/live/PlayoutClock.h"

#include <algorithm>
#include <utility>

namespace vela {

namespace {
constexpr double largestMargin = 0.25; // s
constexpr double longestWatch = 48;    // s
constexpr double longestWait = 2;      // s; beyond it the stream's time has leapt
constexpr double worthSkipping = 0.1;  // s of needless delay
constexpr double slew = 0.0005;        // sound inputs follow that much without a break
} // namespace

void PlayoutClock::arrived(double time, double now) {
    std::lock_guard lock(mutex_);
    const auto anchor = [&](double offset) {
        offset_ = offset;
        watchedSince_ = now;
        leastWait_ = INFINITY;
    };
    const auto skip = [&](double seconds) {
        anchor(*offset_ - seconds);
        skipsBefore_ = now - *offset_;
        hasSkipped_ = true;
    };
    const double wait = offset_ ? time + *offset_ - now : -INFINITY;
    // What was taken back was needed after all: each skip is heard, and so is each gap.
    if (wait < -leastMargin && std::exchange(hasSkipped_, false)) watch_ = std::min(watch_ * 4, longestWatch);
    if (wait < 0 && std::exchange(wasSteady_, false)) margin_ = std::min(margin_ + std::min(-wait, 0.1), largestMargin);
    if (wait < 0) return anchor(now + margin_ - time);
    if (wait > longestWait && !hasSenderWaited_) return skip(wait - margin_);
    leastWait_ = std::min(leastWait_, wait);
    if (now - watchedSince_ < watch_) return;

    wasSteady_ = true;
    margin_ = std::max(leastMargin, margin_ - slew * watch_);
    const double needless = std::exchange(hasSenderWaited_, false) ? 0 : leastWait_ - margin_;
    if (needless > worthSkipping) return skip(needless);
    anchor(*offset_ - std::clamp(needless, -slew * watch_, slew * watch_));
}

void PlayoutClock::senderWaited() {
    std::lock_guard lock(mutex_);
    hasSenderWaited_ = true;
}

std::optional<double> PlayoutClock::due(double time) const {
    std::lock_guard lock(mutex_);
    return offset_ && time >= skipsBefore_ ? std::optional(time + *offset_) : std::nullopt;
}

} // namespace vela
