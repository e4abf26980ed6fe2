#include "app/core/outputs/dispatch/FrameGrid.h"

#include <algorithm>
#include <cmath>

namespace vela {

std::optional<MediaTime> FrameGrid::place(double seconds, const MediaTime& duration, double tolerance) {
    const double framesLate = (seconds - end_.seconds()) / duration.seconds();
    if (framesLate <= -tolerance) return std::nullopt;
    MediaTime time = end_;
    if (framesLate >= tolerance) time = time + duration * int32_t(std::min(std::round(framesLate), 1e9));
    end_ = time + duration;
    return time;
}

} // namespace vela
