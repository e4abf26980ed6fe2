#include "app/core/sources/base/FrameSchedule.h"

#include <cmath>

namespace vela {

namespace {

constexpr double longestWait = 0.045; // s from the arrival of a frame; with more, live sound would come first
constexpr double settling = 2;        // s in which a source that has just begun says nothing of its ways
constexpr double longestStep = 1;     // s between two requests of one renderer
constexpr double anotherClock = 0.05; // s by which times differ that are not of one renderer
constexpr double following = 0.05;    // of each frame's distance from the middle between two requests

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
        // Stamps that leap, as when a sender begins anew, go on from here. One that only stands still, as every second
        // time code does at 60 pictures a second, counts by its arrival, and leaves the next ones as they are.
        constexpr double shortest = 0.002, longest = 0.5;
        const double step = entry.time - newest_->time, passed = now - newest_->arrival;
        const bool hasLeapt = step < -interval_ || std::abs(step - passed) > 1;
        if (hasLeapt) leap_ += passed - step;
        if (hasLeapt || step < shortest)
            entry.time += passed - step;
        else if (step < longest)
            interval_ += (step - interval_) / 10;
    }
    // Several in a row come much too early only when the sender has set its clock, or was late at first.
    constexpr double muchTooEarly = 0.1; // s
    const double lag = now - entry.time;
    earlyInRow_ = lag < lag_.seconds - muchTooEarly ? earlyInRow_ + 1 : 0;
    if (earlyInRow_ > 3) lag_ = {};
    if (lag_.count * interval_ > settling) noteLateness(lag - lag_.seconds, now);
    lag_.follow(lag);
    newest_ = entry;
    entry.frame = frame;
    entries_.append(entry);
    if (entries_.size() > capacity) {
        oldest = entries_.front().frame;
        entries_.remove(0);
    }
    return true;
}

bool FrameSchedule::hasPassed(uint64_t ticket) const {
    std::lock_guard lock(mutex_);
    return ticket <= passedTicket_;
}

void FrameSchedule::reset() {
    Entries before;
    std::lock_guard lock(mutex_);
    passedTicket_ = lastTicket_;
    before = std::exchange(entries_, {});
    newest_.reset();
    lag_ = {};
    mostLate_ = mostLateBefore_ = 0;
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

void FrameSchedule::Usual::follow(double value) {
    constexpr double slowest = 0.0002, firstSteps = 0.2; // s
    const double most = std::max(slowest, firstSteps / ++count);
    seconds = count == 1 ? value : seconds + std::clamp(value - seconds, -most, most);
}

void FrameSchedule::noteLateness(double late, double now) {
    constexpr double minute = 60, hopeless = 0.1; // s
    if (now - minuteBegan_ > minute) {
        mostLateBefore_ = std::exchange(mostLate_, 0);
        minuteBegan_ = now;
    }
    if (late < hopeless) mostLate_ = std::max(mostLate_, late);
}

FrameSchedule::Reader& FrameSchedule::readerAt(double time, double now) {
    std::erase_if(readers_, [&](const Reader& each) { return now - each.asked > longestStep; });
    const auto known =
        std::ranges::min_element(readers_, {}, [&](auto& each) { return std::abs(now - time - each.clock.seconds); });
    // A renderer may ask late, but its time doesn't turn back, nor get ahead of the host's.
    if (known != readers_.end() && time > known->time - anotherClock && time < known->time + longestStep &&
        now - time > known->clock.seconds - anotherClock)
        return *known;
    Reader& reader = readers_.emplace_back(Reader{.time = time, .asked = now});
    reader.clock.follow(now - time);
    reader.offset = earliestOffset(reader);
    reader.shown = lastUntil(time - reader.offset, entries_.begin())->ticket;
    return reader;
}

void FrameSchedule::advance(Reader& reader, double time, double now) const {
    constexpr double mostSpare = 1.35; // slots; well above one, so that it doesn't go to and fro
    reader.period = std::min(time - reader.time, reader.period * 1.05); // a renderer may have left out some
    reader.time = time;
    reader.asked = now;
    reader.clock.follow(now - time);

    const double slot = slotOf(reader), spare = (reader.offset - earliestOffset(reader)) / slot;
    if (spare < 0 || spare > mostSpare) reader.offset -= std::floor(spare) * slot;
    const double position = time - reader.offset;
    const Entry *shown = find(reader.shown), *due = lastUntil(position, shown);
    if (due == shown) return;
    reader.shown = due->ticket;
    reader.offset += following * std::clamp(position - due->time - slot / 2, -slot / 2, slot / 2);
}

// The least one with which frames are there when they are due.
double FrameSchedule::earliestOffset(const Reader& reader) const {
    const double late = std::max(mostLate_, mostLateBefore_);
    const double wait = late > 0.012   ? longestWait
                        : late > 0.004 ? 0.014
                                       : 0.006; // s; steps, so that it seldom changes
    return lag_.seconds + wait - slotOf(reader) / 2 - reader.clock.seconds;
}

// That frame or, when it had to make room, the oldest.
const FrameSchedule::Entry* FrameSchedule::find(uint64_t ticket) const {
    return std::ranges::find_if(entries_, [&](const Entry& each) { return each.ticket >= ticket; });
}

const FrameSchedule::Entry* FrameSchedule::lastUntil(double time, const Entry* first) const {
    while (first + 1 != entries_.end() && first[1].time <= time) ++first;
    return first;
}

} // namespace vela
