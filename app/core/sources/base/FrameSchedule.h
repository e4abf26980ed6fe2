#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "platform/threads/HostClock.h"

#include <QVarLengthArray>

namespace vela {

// Gives the frames of a source one by one to those who draw them. When one is due follows from its time stamp, not from
// the moment at which it came: stamps are kept in the middle between two requests, where it matters least when they
// tremble. Frames wait here just so long that the next ones are there in time; those of a source that now and then
// holds some back wait about as long as live sound does. So a frame is repeated or passed over only when it was held up
// for longer, or when the source's clock and the renderer's have drifted apart by a frame.
//
// Safe from any thread; the lock is held for a few steps only. `now` is the host's time.
class FrameSchedule {
public:
    // A frame draws one when it arrives. Its way here may lead over other threads: the ticket tells whether a newer
    // frame has overtaken it, or the schedule was emptied meanwhile.
    uint64_t drawTicket() { return ++lastTicket_; }
    // Makes the frame the latest and, with `queues`, lets it join the queue. False when it comes too late.
    bool add(const VideoFrameRef& frame, uint64_t ticket, bool queues, double now = hostSeconds());
    // Whether that frame, or a newer one, has come or was refused.
    bool hasPassed(uint64_t ticket) const;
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
    // What a time difference is most of the time. Single ones that are far off hardly move it.
    struct Usual {
        double seconds = 0;
        int count = 0;
        void follow(double value);
    };
    // What those see who ask by one clock.
    struct Reader {
        double time, asked;   // of the last request, on that clock and by the host
        uint64_t shown;       // the frame's ticket
        double offset;        // from the stamps to that clock
        double period = 0.02; // between requests
        Usual clock;          // from that clock to the host's
    };
    static constexpr int capacity = 8;
    using Entries = QVarLengthArray<Entry, capacity + 1>;

    Reader& readerAt(double time, double now);
    void advance(Reader& reader, double time, double now) const;
    void noteLateness(double late, double now);
    double earliestOffset(const Reader& reader) const;
    double slotOf(const Reader& reader) const { return std::min(reader.period, interval_); }
    const Entry* find(uint64_t ticket) const;
    const Entry* lastUntil(double time, const Entry* first) const;

    std::atomic<uint64_t> lastTicket_ = 0;
    mutable std::mutex mutex_; // for the rest
    uint64_t passedTicket_ = 0;
    VideoFrameRef latest_;
    Entries entries_; // oldest first
    double interval_ = 0.02, leap_ = 0;
    Usual lag_;                                                  // from the stamps to the arrivals
    int earlyInRow_ = 0;                                         // frames that came much sooner than that
    double mostLate_ = 0, mostLateBefore_ = 0, minuteBegan_ = 0; // of this minute and the last
    std::optional<Entry> newest_;                                // without its frame
    std::vector<Reader> readers_;
};

} // namespace vela
