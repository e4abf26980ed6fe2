#include "audio/core/HYMovingAverage.h"

#include <algorithm>

namespace vela {

double HYMovingAverage::averageWith(double value) {
    values_.push_back(value);
    sum_ += value;
    if (values_.size() > capacity_) {
        sum_ -= values_.front();
        values_.pop_front();
    }
    return currentAverage();
}

double HYMovingAverage::currentAverage() const {
    return values_.empty() ? 0 : sum_ / double(values_.size());
}

void HYMovingAverage::clearWith(double value) {
    std::fill(values_.begin(), values_.end(), value);
    sum_ = value * double(values_.size());
}

void HYMovingAverage::resizeWithElementCapacity(size_t capacity) {
    capacity_ = capacity;
    if (values_.size() == capacity) return;
    const double average = currentAverage();
    values_.resize(capacity);
    clearWith(average);
}

std::optional<std::vector<double>> HYMovingAverage::averageDataPoints(const std::vector<double>& values, size_t kernel,
                                                                      bool truncateKernelOffset) {
    if (!kernel || kernel > values.size()) return std::nullopt;
    if (kernel == 1) return values;
    HYMovingAverage average(kernel);
    std::vector<double> means;
    for (const double value : values) means.push_back(average.averageWith(value));
    if (truncateKernelOffset) means.erase(means.begin(), means.begin() + std::ptrdiff_t(kernel));
    return means;
}

} // namespace vela
