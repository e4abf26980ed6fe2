#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "platform/threads/HostClock.h"

#include <QVarLengthArray>

namespace vela {

// Gives the frames of a source one by one to those who draw them. When each is due follows from its time stamp, not
// from the moment at which it came. It waits here just so long that the next ones are there in time. After one that was
// late all are shown a little later, until none was for ten minutes. So a frame is repeated or passed over only when
// the source was held up, or when its clock and the renderer's have drifted apart by a frame.
//
// Safe from any thread; the lock is held for a few steps only. `now` is the host's time.
class FrameSchedule {
public:
    // A frame draws one when it arrives. Its way here may lead over other threads: the ticket tells whether a newer
    // frame has overtaken it, or the schedule was emptied meanwhile.
    uint64_t drawTicket() { return ++lastTicket_; }
    // Makes the frame the latest and, with `queues`, lets it join the queue. False when it comes too late.
    bool add(const VideoFrameRef& frame, uint64_t ticket, bool queues, double now = hostSeconds());
    // Empties the queue and refuses all tickets so far. The latest frame stays.
    void reset();

    // The frame for a time on the renderer's own clock; the latest while the queue is empty. Who goes by the clock of
    // the stamps gets what they say.
    VideoFrameRef frameForTime(double time, double now = hostSeconds());
    VideoFrameRef latest() const;

private:
    struct Entry {
        uint64_t ticket;
        double time, arrival; // by its stamp, and by the host
        VideoFrameRef frame;
    };
    // What those see who ask by one clock.
    struct Reader {
        double time = 0, asked = 0; // of the last request, on that clock and by the host
        uint64_t shown = 0;         // the frame's ticket
        double offset = 0;          // from the stamps to that clock
        double period = 0.02;       // between requests
        double lastLate = -INFINITY;
        // For how long frames had been here when they were shown.
        double usualWait = 0, leastWait = INFINITY, watchedSince = 0;
    };
    static constexpr int capacity = 8; // more than wait for a stall, and come at once after it
    using Entries = QVarLengthArray<Entry, capacity + 1>;

    Reader& readerAt(double time, double now);
    const Entry* find(uint64_t ticket) const;
    const Entry* lastUntil(double time, const Entry* first) const;
    double slotOf(const Reader& reader) const { return std::min(reader.period, interval_); }
    void begin(Reader& reader, double time, double now) const;
    void advance(Reader& reader, double time, double now) const;
    void giveBackDelay(Reader& reader, double now) const;

    std::atomic<uint64_t> lastTicket_ = 0;
    mutable std::mutex mutex_; // for the rest
    uint64_t passedTicket_ = 0;
    VideoFrameRef latest_;
    Entries entries_; // oldest first
    double interval_ = 0.02, leap_ = 0;
    std::optional<Entry> newest_; // without its frame
    std::vector<Reader> readers_;
};

} // namespace vela
