#include "app/core/outputs/dispatch/FrameGrid.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr double farFromMoment = 0.08; // s
constexpr double following = 0.02;     // of each frame's distance from what is usual
// Well above half a frame, so that it doesn't go to and fro, and more than the pictures of a steady camera tremble.
constexpr double mostFrames = 0.75, mostSeconds = 0.025;

} // namespace

std::optional<MediaTime> FrameGrid::place(double seconds, const MediaTime& duration, double tolerance) {
    const double framesLate = (seconds - end_.seconds()) / duration.seconds();
    usuallyLate_ += (framesLate - usuallyLate_) * following;
    const double mostUsual = std::max(mostFrames, mostSeconds / duration.seconds());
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
