#pragma once

#include "app/base/uikit/values/HYMovingAverage.h"
#include "platform/frames/MediaTime.h"

#include <mutex>

namespace vela {

// How a source's frames arrive, and what its filters cost. Safe from any thread. `now` is the host's time.
class SourceStatistics {
public:
    // Without a time stamp the arrival counts.
    void frameDidArrive(const MediaTime& timestamp, uint64_t now);
    void filtersDidDropFrame();
    void filtersDidRender(double seconds);
    // All but the measured rate.
    void reset();
    void resetFilterTimes();

    // Rates are there only while frames come. `filterTimes` has each filter's seconds by its identifier; a load of 10
    // fills the time that there is.
    QVariantMap performanceData(const QMap<QString, double>& filterTimes, uint64_t now) const;

private:
    void measure(const MediaTime& timestamp, uint64_t now);
    QVariantMap filterData(const QMap<QString, double>& filterTimes) const;

    mutable std::mutex mutex_;
    std::optional<uint64_t> lastArrival_;
    MediaTime lastTimestamp_, windowStart_ = MediaTime::zero();
    int framesInWindow_ = 0;
    HYMovingAverage rate_{4}; // of windows of a second
    double expectedRate_ = 0;
    uint64_t lastExpectation_ = 0; // when it was set to the measured rate
    quint64 lateFrames_ = 0, framesDroppedByFilters_ = 0;
    HYMovingAverage filterTime_{30};
};

} // namespace vela
