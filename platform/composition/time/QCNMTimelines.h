#pragma once

#include <QVariant>
#include <vector>

namespace vela {

// Curves through keyframes: cubic Bézier pieces in the plane of time and value.
class QCNMTimelines {
public:
    QCNMTimelines() = default;
    // The stored form: for each curve {"keyFrames": [{"kf", "lc", "rc"}, …]}, each of them {"time", "value"}. The
    // controls lie relative to their keyframe. What is missing is 0.
    explicit QCNMTimelines(const QVariantList& timelines);

    int timelinesCount() const { return int(timelines_.size()); }
    // Before the first and after the last keyframe their values hold. 0 for a curve without keyframes.
    double valueAtTime(double time, int index) const;

private:
    struct TimeValue {
        double time = 0, value = 0;
    };
    struct KeyFrame {
        TimeValue anchor, leftControl, rightControl;
    };
    static double valueBetween(const KeyFrame& a, const KeyFrame& b, double time);

    std::vector<std::vector<KeyFrame>> timelines_;
};

} // namespace vela
