#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace vela {

// The clock by which everything live is timed. It stands still while the machine sleeps.
using Clock = std::chrono::steady_clock;

// The clock's time in nanoseconds, and in seconds.
inline uint64_t hostTime() {
    return uint64_t(std::chrono::nanoseconds(Clock::now().time_since_epoch()).count());
}
inline double hostSeconds() {
    return double(hostTime()) / 1e9;
}

// The time as a span of the clock; what is negative or no number counts as none, what is beyond a century as one.
inline Clock::duration clockSpan(std::chrono::duration<double> time) {
    constexpr double century = 100.0 * 365 * 86400;
    return std::chrono::nanoseconds(int64_t(time.count() > 0 ? std::min(time.count(), century) * 1e9 : 0));
}

} // namespace vela
