#pragma once

#include "app/core/rendering/NMVideoFrame.h"

#include <QVarLengthArray>

namespace vela {

// The last three frames of a source, and the offset that lays their time stamps on the clock of those who draw them.
// Safe from any thread; the lock is held for a few steps only.
class FrameSchedule {
public:
    // A frame draws one when it arrives. Its way here may lead over other threads: the ticket tells whether a newer
    // frame has overtaken it, or the schedule was emptied meanwhile.
    uint64_t drawTicket() { return ++lastTicket_; }
    // Makes the frame the latest and, with `queues`, lets it join the queue. False when it comes too late.
    bool add(const VideoFrameRef& frame, uint64_t ticket, bool queues);
    // Empties the queue and refuses all tickets so far. The latest frame stays.
    void reset();

    // The frame that covers the time; older ones are dropped. When the time is far from all of them, the offset is
    // chosen anew so that the second oldest begins now. The latest frame while the queue is empty.
    VideoFrameRef frameForTime(double time);
    VideoFrameRef latest() const;

private:
    struct Entry {
        double timestamp = 0;
        VideoFrameRef frame;
    };
    static constexpr int capacity = 3;
    using Entries = QVarLengthArray<Entry, capacity + 1>;

    std::atomic<uint64_t> lastTicket_ = 0;
    mutable std::mutex mutex_; // for the rest
    uint64_t passedTicket_ = 0;
    VideoFrameRef latest_;
    Entries entries_; // oldest first
    double offset_ = 0;
};

} // namespace vela
