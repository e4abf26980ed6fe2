#pragma once

#include <algorithm>
#include <chrono>

namespace vela {

using Clock = std::chrono::steady_clock; // the clock of hostTime

// The time as a span of the clock; what is negative or no number counts as none, what is beyond a century as one.
inline Clock::duration clockSpan(std::chrono::duration<double> time) {
    constexpr double century = 100.0 * 365 * 86400;
    return std::chrono::nanoseconds(int64_t(time.count() > 0 ? std::min(time.count(), century) * 1e9 : 0));
}

} // namespace vela
