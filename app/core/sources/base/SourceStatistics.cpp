#include "app/core/sources/base/SourceStatistics.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {
constexpr uint64_t second = 1'000'000'000;
constexpr double fullLoad = 10;
} // namespace

void SourceStatistics::frameDidArrive(const MediaTime& timestamp, uint64_t now) {
    const MediaTime time = timestamp.isNumeric() && timestamp.value != 0 ? timestamp : MediaTime::fromNanoseconds(now);
    std::lock_guard lock(mutex_);
    lastArrival_ = now;
    if (lastTimestamp_.isValid()) {
        measure(time, now);
    } else {
        windowStart_ = time;
        framesInWindow_ = 0;
    }
    lastTimestamp_ = time;
}

// Rates are those of whole seconds: a browser's frames come at uneven times, and of a film that is faster than the show
// some are passed over. Until the first second is over there is nothing to compare with.
void SourceStatistics::measure(const MediaTime& timestamp, uint64_t now) {
    constexpr double oneMissing = 1.8; // periods
    const double gap = (timestamp - lastTimestamp_).seconds(), window = (timestamp - windowStart_).seconds();
    if (gap == 0) return;
    const bool isLearning = lastExpectation_ == 0;
    if (!isLearning && gap * expectedRate_ > oneMissing) ++lateFrames_;

    const double rate = window > 0 ? ++framesInWindow_ / window : 0;
    if (isLearning || (window >= 1 && rate > expectedRate_)) expectedRate_ = rate;
    if (window > 0 && window < 1) return;
    framesInWindow_ = 0;
    windowStart_ = timestamp;
    if (window <= 0) return; // a film that began again
    rate_.averageWith(rate);
    if (!isLearning && now <= lastExpectation_ + 8 * second) return;
    if (!isLearning) expectedRate_ = rate_.currentAverage();
    lastExpectation_ = now;
}

void SourceStatistics::filtersDidDropFrame() {
    std::lock_guard lock(mutex_);
    ++framesDroppedByFilters_;
}

void SourceStatistics::filtersDidRender(double seconds) {
    std::lock_guard lock(mutex_);
    filterTime_.averageWith(seconds);
}

void SourceStatistics::reset() {
    std::lock_guard lock(mutex_);
    lastTimestamp_ = {};
    lateFrames_ = framesDroppedByFilters_ = 0;
    expectedRate_ = 0;
    lastExpectation_ = 0;
}

void SourceStatistics::resetFilterTimes() {
    std::lock_guard lock(mutex_);
    filterTime_.clearWith(0);
}

QVariantMap SourceStatistics::performanceData(const QMap<QString, double>& filterTimes, uint64_t now) const {
    std::lock_guard lock(mutex_);
    QVariantMap data = filterTimes.isEmpty() ? QVariantMap() : filterData(filterTimes);
    if (lastArrival_ && *lastArrival_ + second > now)
        data.insert({{"FPS", rate_.currentAverage()}, {"FPSExpected", expectedRate_}, {"DroppedFrames", lateFrames_}});
    return data;
}

QVariantMap SourceStatistics::filterData(const QMap<QString, double>& filterTimes) const {
    const double period = rate_.currentAverage() > 0 ? 1 / rate_.currentAverage() : INFINITY;
    const double total = filterTime_.currentAverage();
    // As the chain nears the period, each filter is measured more and more against the slowest.
    double budget = period;
    if (total > 0.6 * period)
        budget -= (period - std::ranges::max(filterTimes)) * std::min(1.0, (total - 0.6 * period) / (0.4 * period));

    QVariantMap filters;
    for (auto time = filterTimes.begin(); time != filterTimes.end(); ++time)
        filters.insert(time.key(), QVariantMap{{"FilterRenderTime", *time},
                                               {"FilterRenderLoad", budget > 0 ? *time / budget * fullLoad : 0.0}});
    return {{"FiltersRenderTime", total},
            {"FiltersRenderLoad", total / period * fullLoad},
            {"DroppedFramesByFiltering", framesDroppedByFilters_},
            {"Filters", QVariantMap{{"FilterRenderTime", filters}}}};
}

} // namespace vela
