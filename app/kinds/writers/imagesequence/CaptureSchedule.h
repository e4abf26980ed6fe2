#pragma once

#include <cstdint>
#include <optional>

namespace vela {

// Says which frames of one run become images. Times are seconds of any one clock.
class CaptureSchedule {
public:
    // None when no image is due; else how many were due before it and got no frame. The first frame is always due.
    // Without an interval it is the last one.
    std::optional<int64_t> takeFrame(double now, std::optional<double> interval);

private:
    std::optional<double> nextCapture_;
};

} // namespace vela
