#pragma once

#include <span>

namespace vela {

// Keeps sound within full scale by turning it down at a peak, all channels alike. It comes back within a second.
class PeakLimiter {
public:
    // Planar samples at 44.1 or 48 kHz.
    void limit(std::span<float* const> channels, int frames);

private:
    float gain_ = 1;
};

} // namespace vela
