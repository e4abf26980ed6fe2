#pragma once

#include <cmath>
#include <mutex>
#include <optional>

namespace vela {

// Lays the times of a live stream on the host's clock: just so late that its latest samples are there in time. It gives
// way at once to a late sample, and takes back what has not been needed for a while. Safe from any thread.
class PlayoutClock {
public:
    static constexpr double leastMargin = 0.03; // s that the latest samples wait

    // A sample of that stream time has come, `now` by the host's clock.
    void arrived(double time, double now);
    // The sender was made to wait, so it is ahead on purpose and nothing is to be skipped.
    void senderWaited();
    // When it is due by the host's clock; none for a sample that is skipped to catch up.
    std::optional<double> due(double time) const;

private:
    mutable std::mutex mutex_;
    std::optional<double> offset_;
    double skipsBefore_ = -INFINITY;
    double margin_ = leastMargin; // more for a while after a stream that seemed steady was late
    bool wasSteady_ = false;
    double watch_ = 3; // s over which the least wait is taken
    double watchedSince_ = 0, leastWait_ = INFINITY;
    bool hasSenderWaited_ = false, hasSkipped_ = false;
};

} // namespace vela
