#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace vela {

// Tells whether an input device delivers as many frames as its measured rate promises. Used by the device's thread.
class InputDriftCheck {
public:
    static constexpr double Tolerance = 2400; // frames

    explicit InputDriftCheck(double nominalRate) : nominalRate_(nominalRate) {}

    // To be asked for each buffer. False, once a second at most, when too many frames are missing or too many came.
    bool accepts(uint64_t hostTime, uint32_t frames, double rateScalar) {
        if (lastHostTime_) {
            const double seconds = double(int64_t(hostTime - lastHostTime_)) / 1e9;
            missing_ += seconds * nominalRate_ * rateScalar - frames;
            sinceCheck_ += seconds;
        }
        lastHostTime_ = hostTime;
        if (sinceCheck_ < 1) return true;
        sinceCheck_ = 0;
        if (std::abs(missing_) > Tolerance) return false;
        missing_ -= std::clamp(missing_, -1.0, 1.0); // the rate itself is not measured more exactly than that
        return true;
    }

private:
    const double nominalRate_;
    uint64_t lastHostTime_ = 0;
    double missing_ = 0, sinceCheck_ = 0;
};

} // namespace vela
