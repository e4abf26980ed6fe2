#pragma once

#include "media/live/PlayoutClock.h"
#include "threads/OwnedThread.h"

#include <condition_variable>
#include <deque>

namespace vela {

// Hands on the samples of one track when the clock says so, on a thread of its own. What still waits when it goes is
// dropped.
class PacedQueue {
public:
    PacedQueue(const QString& name, const PlayoutClock& clock);
    ~PacedQueue();

    // `release` is told the host time for which it was meant.
    void add(double time, std::function<void(double due)> release);
    // Seconds that all samples are held back beyond their time.
    void setDelay(double delay) { delay_ = delay; }
    size_t size() const;

private:
    struct Entry {
        double time;
        std::function<void(double)> release;
    };
    void run();

    const PlayoutClock& clock_;
    std::atomic<double> delay_ = 0;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Entry> entries_;
    bool isOver_ = false;
    OwnedThread thread_;
};

} // namespace vela
