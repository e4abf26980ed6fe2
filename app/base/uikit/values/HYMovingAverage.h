#pragma once

#include <QList>
#include <cstddef>
#include <deque>
#include <optional>

namespace vela {

// The average of the last samples. Belongs to one thread.
class HYMovingAverage {
public:
    explicit HYMovingAverage(size_t capacity) : capacity_(capacity) {}

    // Takes a sample, gives up the oldest when the window is full, and answers the new average.
    double averageWith(double value);
    double currentAverage() const { return values_.empty() ? 0 : sum_ / double(values_.size()); }
    size_t capacity() const { return capacity_; }
    // Puts the value in the place of every sample held.
    void clearWith(double value);
    // Holds that many samples afterwards, all equal to the average before; when it holds as many, they stay.
    void resizeWithElementCapacity(size_t capacity); // only tests call it

    // The running averages of the points. None when the kernel is 0 or longer than the list. `truncate` leaves out the
    // first ones, in which the window was not yet full.
    static std::optional<QList<double>> averageDataPoints(const QList<double>& points, int kernelSize, bool truncate);

private:
    size_t capacity_;
    std::deque<double> values_;
    double sum_ = 0;
};

} // namespace vela
