#include "app/base/uikit/values/HYMovingAverage.h"

#include <algorithm>

namespace vela {

double HYMovingAverage::averageWith(double value) {
    if (!capacity_) return 0;
    if (values_.size() >= capacity_) {
        sum_ -= values_.front();
        values_.pop_front();
    }
    values_.push_back(value);
    sum_ += value;
    return currentAverage();
}

void HYMovingAverage::clearWith(double value) {
    std::fill(values_.begin(), values_.end(), value);
    sum_ = value * double(values_.size());
}

void HYMovingAverage::resizeWithElementCapacity(size_t capacity) {
    capacity_ = capacity;
    if (capacity == values_.size()) return;
    const double average = currentAverage();
    values_.resize(capacity);
    clearWith(average);
}

std::optional<QList<double>> HYMovingAverage::averageDataPoints(const QList<double>& points, int kernelSize,
                                                                bool truncate) {
    if (kernelSize <= 0 || kernelSize > points.size()) return {};
    if (kernelSize == 1) return points;
    HYMovingAverage average{size_t(kernelSize)};
    QList<double> result;
    result.reserve(points.size());
    for (double point : points) result.append(average.averageWith(point));
    return truncate ? result.mid(kernelSize) : result;
}

} // namespace vela
