#pragma once

#include "app/base/uikit/values/HYMovingAverage.h"

#include <cstdint>

namespace vela {

// The free space of one volume, smoothed over its last six readings, and how fast it shrinks.
class FreeSpaceHistory {
public:
    // A negative reading has failed and changes nothing. A full disk counts at once.
    void add(int64_t bytes, double seconds);
    int64_t bytes() const { return last_.bytes; } // -1 before the first reading
    // Until nothing is left, if it goes on as between the last two readings. None while it does not shrink.
    std::optional<int64_t> secondsLeft() const;

private:
    struct Reading {
        int64_t bytes = -1;
        double seconds = 0;
    };
    HYMovingAverage average_{6};
    Reading last_, previous_;
};

} // namespace vela
