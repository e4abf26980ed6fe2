#include "app/kinds/writers/imagesequence/CaptureSchedule.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr double shortestStep = 0.1;

} // namespace

std::optional<int64_t> CaptureSchedule::takeFrame(double now, std::optional<double> interval) {
    if (nextCapture_ && now <= *nextCapture_) return std::nullopt;
    if (!interval || !nextCapture_) {
        nextCapture_ = interval ? now + std::max(0.0, *interval) : INFINITY;
        return 0;
    }
    const double step = std::max(shortestStep, *interval);
    const double missed = std::floor((now - *nextCapture_) / step);
    *nextCapture_ += (missed + 1) * step;
    return int64_t(missed);
}

} // namespace vela
