#include "app/core/outputs/dispatch/FrameGrid.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr double farFromMoment = 0.08; // s

} // namespace

std::optional<MediaTime> FrameGrid::place(double seconds, const MediaTime& duration, double tolerance) {
    const double framesLate = (seconds - end_.seconds()) / duration.seconds();
    MediaTime time = end_;
    if (std::abs(framesLate) >= std::min(tolerance, farFromMoment / duration.seconds()))
        time = time + duration * int32_t(std::clamp(std::round(framesLate), -1e9, 1e9));
    if (time <= last_ || time < MediaTime::zero()) return std::nullopt;
    last_ = time;
    end_ = time + duration;
    return time;
}

} // namespace vela
