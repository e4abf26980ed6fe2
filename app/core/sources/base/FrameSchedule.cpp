#include "app/core/sources/base/FrameSchedule.h"

#include <cmath>

namespace vela {

namespace {

constexpr double longestStep = 1;     // s between two requests of one renderer
constexpr double leastMargin = 0.002; // s that a frame has been there when it is the first to be shown
constexpr double following = 0.05;    // of each frame's deviation
constexpr double watchTime = 2;       // s
constexpr double calmTime = 600;      // s
constexpr double mostInHand = 0.05;   // s that frames wait for the next stall; more would part picture and sound
constexpr double worthGiving = 0.004; // s

} // namespace

// Throughout, frames that go are kept in a variable above the guard, so that they are freed outside the lock.

bool FrameSchedule::add(const VideoFrameRef& frame, uint64_t ticket, bool queues, double now) {
    const MediaTime stamp = frame ? frame->presentationTimestamp() : MediaTime();
    VideoFrameRef previous, oldest;
    Entries outdated;
    std::lock_guard lock(mutex_);
    if (ticket <= passedTicket_) return false;
    passedTicket_ = ticket;
    previous = std::exchange(latest_, frame);
    if (!queues) outdated = std::exchange(entries_, {}); // of a source that had a pace until now
    if (!frame || !queues) return true;

    Entry entry{ticket, (stamp.isNumeric() ? stamp.seconds() : now) + leap_, now, nullptr};
    if (newest_) {
        // Stamps that stand still or leap, as when a sender begins anew, count by their arrival.
        const double step = entry.time - newest_->time, passed = now - newest_->arrival;
        const bool hasLeapt = step <= 0 || std::abs(step - passed) > 1;
        if (hasLeapt) leap_ += passed - step, entry.time += passed - step;
        constexpr double shortest = 0.002, longest = 0.5;
        if (!hasLeapt && step < longest) interval_ += (std::max(step, shortest) - interval_) / 10;
    }
    newest_ = entry;
    entry.frame = frame;
    entries_.append(entry);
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
    newest_.reset();
    leap_ = 0;
    readers_.clear();
}

VideoFrameRef FrameSchedule::latest() const {
    std::lock_guard lock(mutex_);
    return latest_;
}

VideoFrameRef FrameSchedule::frameForTime(double time, double now) {
    Entries passed;
    std::lock_guard lock(mutex_);
    if (entries_.isEmpty()) return latest_;
    Reader& reader = readerAt(time, now);
    if (time >= entries_.front().time && time < entries_.back().time + 2 * interval_) {
        reader.offset = 0;
        reader.shown = lastUntil(time, entries_.begin())->ticket;
        reader.time = time, reader.asked = now;
    } else if (time > reader.time) {
        advance(reader, time, now);
    }
    const VideoFrameRef frame = find(reader.shown)->frame;
    const auto* kept = find(std::ranges::min(readers_, {}, &Reader::shown).shown);
    passed.append(entries_.begin(), kept - entries_.begin());
    entries_.remove(0, passed.size());
    return frame;
}

// ---- What each renderer sees

FrameSchedule::Reader& FrameSchedule::readerAt(double time, double now) {
    std::erase_if(readers_, [&](const Reader& each) { return now - each.asked > longestStep; });
    const auto isOfClock = [&](const Reader& each) { return std::abs(time - each.time) < longestStep; };
    if (const auto known = std::ranges::find_if(readers_, isOfClock); known != readers_.end()) return *known;
    Reader& reader = readers_.emplace_back();
    begin(reader, time, now);
    return reader;
}

// That frame or, when it had to make room, the oldest.
const FrameSchedule::Entry* FrameSchedule::find(uint64_t ticket) const {
    return std::ranges::find_if(entries_, [&](const Entry& each) { return each.ticket >= ticket; });
}

const FrameSchedule::Entry* FrameSchedule::lastUntil(double time, const Entry* first) const {
    while (first + 1 != entries_.end() && first[1].time <= time) ++first;
    return first;
}

// With the newest frame. One that has only just come stands for longer, so that the next ones are there in time.
void FrameSchedule::begin(Reader& reader, double time, double now) const {
    const Entry* entry = entries_.end() - 1;
    const auto isFresh = [&] { return now - entry->arrival < leastMargin; };
    while (isFresh() && entry != entries_.begin()) --entry;
    reader.offset = time - entry->time + slotOf(reader) * (isFresh() ? 0.5 : -0.5);
    reader.shown = entry->ticket;
    reader.time = time;
    reader.asked = reader.watchedSince = now;
}

void FrameSchedule::advance(Reader& reader, double time, double now) const {
    const double step = time - reader.time, before = reader.time - reader.offset;
    reader.period = std::min(step, reader.period * 1.05); // a renderer may have left out some
    const double slot = slotOf(reader);
    const Entry* shown = find(reader.shown);
    const Entry* next = shown + 1;
    if (next != entries_.end() && next->time <= before && next->arrival > reader.asked) { // it was missed
        reader.lastLate = now;
        if (reader.usualWait + slot < mostInHand) reader.offset += slot, reader.usualWait += slot;
    }
    reader.time = time;
    reader.asked = now;

    const double position = time - reader.offset;
    if (position < shown->time - slot) return begin(reader, time, now); // those before had to make room
    const Entry* due = lastUntil(position, shown);
    if (due == shown) return;
    reader.shown = due->ticket;
    const double wait = now - due->arrival;
    reader.usualWait += following * (wait - reader.usualWait);
    reader.leastWait = std::min(reader.leastWait, wait);
    // In the middle between two requests it matters least when stamps tremble.
    reader.offset += following * std::clamp(position - due->time - slot / 2, -slot, slot);
    if (now - reader.watchedSince > watchTime) giveBackDelay(reader, now);
}

void FrameSchedule::giveBackDelay(Reader& reader, double now) const {
    const double slot = slotOf(reader);
    const bool isCalm = now - reader.lastLate > calmTime;
    if (reader.leastWait > (isCalm ? slot + worthGiving : mostInHand)) reader.offset -= slot;
    reader.leastWait = INFINITY;
    reader.watchedSince = now;
}

} // namespace vela
