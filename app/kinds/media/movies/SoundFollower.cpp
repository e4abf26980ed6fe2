#include "app/kinds/media/movies/SoundFollower.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vela {

void SoundFollower::add(double lead, double frameDuration) {
    if (!(frameDuration > 0)) return;
    const auto window = size_t(std::clamp(1 / frameDuration, 1.0, 1000.0));
    if (leads_.size() != window) leads_.assign(window, mean_);
    leads_.pop_front();
    leads_.push_back(lead);
    mean_ = std::accumulate(leads_.begin(), leads_.end(), 0.0) / double(window);
    // With some play, or a mean that lies at the edge of a frame would make the picture jump to and fro.
    const double frames = (mean_ - correction_) / frameDuration;
    if (frames >= 1 || frames <= -0.4) correction_ = std::floor(mean_ / frameDuration) * frameDuration;
}

} // namespace vela
