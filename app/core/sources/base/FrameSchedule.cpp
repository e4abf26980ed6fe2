#include "app/core/sources/base/FrameSchedule.h"

#include "platform/threads/HostClock.h"

#include <cmath>

namespace vela {

// Throughout, frames that go are kept in a variable above the guard, so that they are freed outside the lock.

bool FrameSchedule::add(const VideoFrameRef& frame, uint64_t ticket, bool queues) {
    const MediaTime stamp = frame ? frame->presentationTimestamp() : MediaTime();
    VideoFrameRef previous, oldest;
    Entries outdated;
    std::lock_guard lock(mutex_);
    if (ticket <= passedTicket_) return false;
    passedTicket_ = ticket;
    previous = std::exchange(latest_, frame);
    if (!queues) outdated = std::exchange(entries_, {}); // of a source that had a pace until now
    if (!frame || !queues) return true;
    entries_.append({stamp.isNumeric() ? stamp.seconds() : hostSeconds(), frame});
    if (entries_.size() > capacity) {
        oldest = entries_.front().frame;
        entries_.remove(0);
    }
    return true;
}

void FrameSchedule::reset() {
    Entries before;
    std::lock_guard lock(mutex_);
    passedTicket_ = lastTicket_;
    before = std::exchange(entries_, {});
    offset_ = 0;
}

VideoFrameRef FrameSchedule::frameForTime(double time) {
    Entries passed;
    std::lock_guard lock(mutex_);
    const qsizetype count = entries_.size();
    if (count < 2) return count ? entries_.front().frame : latest_;

    const double newest = entries_.back().timestamp, lastInterval = newest - entries_[count - 2].timestamp;
    // Whoever asks by the clock of the stamps gets back to it, also after a stall.
    if (time >= entries_.front().timestamp && time < newest + lastInterval) offset_ = 0;
    for (qsizetype i = 0; i < count; ++i) {
        const double end = i + 1 < count ? entries_[i + 1].timestamp : newest + lastInterval;
        if (time < entries_[i].timestamp + offset_ || time >= end + offset_) continue;
        passed.append(entries_.data(), i);
        entries_.remove(0, i);
        return entries_.front().frame;
    }
    if (std::abs(time - newest) <= lastInterval) return entries_.back().frame;
    constexpr double headStart = 0.001;
    offset_ = time - entries_[1].timestamp - headStart;
    return entries_[1].frame;
}

VideoFrameRef FrameSchedule::latest() const {
    std::lock_guard lock(mutex_);
    return latest_;
}

} // namespace vela
