#pragma once

#include <deque>
#include <optional>
#include <vector>

namespace vela {

// The mean of the latest values, exact also while there are few.
class HYMovingAverage {
public:
    explicit HYMovingAverage(size_t capacity) : capacity_(capacity) {}

    // Adds the value and answers the mean.
    double averageWith(double value);
    double currentAverage() const; // 0 without values
    // Replaces every value that is held.
    void clearWith(double value);
    // All values become the present mean, as many as the new length has.
    void resizeWithElementCapacity(size_t capacity);

    // The running means over `kernel` values each. None for a kernel of 0 or of more values than there are. The first
    // ones, made of fewer values, can be left out.
    static std::optional<std::vector<double>> averageDataPoints(const std::vector<double>& values, size_t kernel,
                                                                bool truncateKernelOffset);

private:
    size_t capacity_;
    std::deque<double> values_;
    double sum_ = 0;
};

} // namespace vela
