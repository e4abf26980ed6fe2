#pragma once

#include "platform/media/live/PlayoutClock.h"
#include "platform/threads/OwnedThread.h"

#include <condition_variable>
#include <deque>

namespace vela {

// Hands on the samples of one track a little before they are due, on a thread of its own. What still waits when it goes
// is dropped.
class PacedQueue {
public:
    PacedQueue(const QString& name, const PlayoutClock& clock, double lead);
    ~PacedQueue();

    // `release` is told the host time at which it is due.
    void add(double time, std::function<void(double due)> release);
    // How many seconds before that.
    void setLead(double lead) { lead_ = lead; }
    double lead() const { return lead_; }
    size_t size() const;

private:
    struct Entry {
        double time;
        std::function<void(double)> release;
    };
    void run();

    const PlayoutClock& clock_;
    std::atomic<double> lead_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Entry> entries_;
    bool isOver_ = false;
    OwnedThread thread_;
};

} // namespace vela
