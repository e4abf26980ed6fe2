#include "app/core/outputs/dispatch/FrameGrid.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr double farFromMoment = 0.08; // s
constexpr double following = 0.02;     // of each frame's distance from what is usual
constexpr double mostUsual = 0.75;     // frames; well above a half, so that it doesn't go to and fro

} // namespace

std::optional<MediaTime> FrameGrid::place(double seconds, const MediaTime& duration, double tolerance) {
    const double framesLate = (seconds - end_.seconds()) / duration.seconds();
    usuallyLate_ += (framesLate - usuallyLate_) * following;
    const bool isFar = std::abs(framesLate) >= std::min(tolerance, farFromMoment / duration.seconds());
    const double shift = std::round(isFar ? framesLate : std::abs(usuallyLate_) > mostUsual ? usuallyLate_ : 0);
    if (shift != 0) usuallyLate_ = 0;
    const MediaTime time = end_ + duration * int32_t(std::clamp(shift, -1e9, 1e9));
    if (time <= last_ || time < MediaTime::zero()) return std::nullopt;
    last_ = time;
    end_ = time + duration;
    return time;
}

} // namespace vela
