#include "platform/media/live/PacedQueue.h"

#include "platform/threads/HostClock.h"

namespace vela {

PacedQueue::PacedQueue(const QString& name, const PlayoutClock& clock, double lead) : clock_(clock), lead_(lead) {
    thread_.start(name, [this] { run(); });
}

PacedQueue::~PacedQueue() {
    {
        std::lock_guard lock(mutex_);
        isOver_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

void PacedQueue::add(double time, std::function<void(double)> release) {
    std::lock_guard lock(mutex_);
    entries_.push_back({time, std::move(release)});
    changed_.notify_one();
}

size_t PacedQueue::size() const {
    std::lock_guard lock(mutex_);
    return entries_.size();
}

void PacedQueue::run() {
    constexpr double longestSleep = 0.05; // the clock may be set meanwhile
    std::unique_lock lock(mutex_);
    while (changed_.wait(lock, [this] { return isOver_ || !entries_.empty(); }), !isOver_) {
        const std::optional<double> due = clock_.due(entries_.front().time);
        const double wait = due ? *due - lead_ - hostSeconds() : 0;
        if (wait > 0) {
            changed_.wait_for(lock, Seconds(std::min(wait, longestSleep)));
            continue;
        }
        const Entry entry = std::move(entries_.front());
        entries_.pop_front();
        lock.unlock();
        if (due) entry.release(*due);
        lock.lock();
    }
}

} // namespace vela
