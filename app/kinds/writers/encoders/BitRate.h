#pragma once

#include <algorithm>
#include <cstdint>

namespace vela {

// A rate of the settings, in kbit/s, as encoders take it. Stored shows may hold any number.
constexpr int64_t bitsPerSecond(int64_t kilobits) {
    return std::clamp<int64_t>(kilobits, 0, 2'000'000) * 1000;
}

} // namespace vela
