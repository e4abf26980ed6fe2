#include "platform/media/PeakLimiter.h"

#include <algorithm>
#include <cmath>

namespace vela {

void PeakLimiter::limit(std::span<float* const> channels, int frames) {
    constexpr float comingBack = 1 / 10000.0f; // of what is missing, with each frame
    for (int f = 0; f < frames; ++f) {
        float peak = 0;
        for (const float* channel : channels) peak = std::max(peak, std::abs(channel[f]));
        gain_ += (1 - gain_) * comingBack;
        if (peak * gain_ > 1) gain_ = 1 / peak;
        for (float* channel : channels) channel[f] *= gain_;
    }
}

} // namespace vela
