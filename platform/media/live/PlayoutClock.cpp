#include "platform/media/live/PlayoutClock.h"

#include <algorithm>
#include <utility>

namespace vela {

namespace {
constexpr double largestMargin = 0.25;    // s
constexpr double longestWatch = 48;       // s
constexpr double longestWait = 2;         // s; beyond it the stream's time has leapt
constexpr double worthSkipping = 0.2;     // s of needless delay
constexpr double settling = 10;           // s in which less is, as first samples may be held up by all that starts
constexpr double marginDecay = 0.0005;    // s a second
constexpr double beginning = 1;           // s in which nobody listens yet
constexpr double longestStandstill = 0.5; // s in which all pictures are late
} // namespace

void PlayoutClock::arrived(Track track, double time, double now) {
    std::lock_guard lock(mutex_);
    const double needed = now - time;
    if (!offset_) {
        offset_ = goal_ = needed + margin_;
        begun_ = last_ = watchedSince_ = lastGoodPicture_ = now;
    }
    const double reach = slew * std::max(0.0, now - last_);
    last_ = std::max(last_, now);
    *offset_ += std::clamp(goal_ - *offset_, -reach, reach);
    if (*offset_ - needed > longestWait && !hasSenderWaited_) skip(*offset_ - needed - margin_, now);

    needed_ = std::max(needed_, needed);
    const bool isLate = needed > *offset_;
    if (track == Track::Sound) lastSound_ = now;
    if (track == Track::Picture && !isLate) lastGoodPicture_ = now;
    if (isLate) {
        // What was taken back was needed after all: each skip is heard, and so is each gap.
        if (std::exchange(hasSkipped_, false)) watch_ = std::min(watch_ * 4, longestWatch);
        if (std::exchange(wasSteady_, false))
            margin_ = std::min(margin_ + std::min(needed - *offset_, 0.1), largestMargin);
        if (givesWay(track, now)) offset_ = needed + margin_;
    }
    goal_ = std::max(goal_, needed + margin_);
    if (now - watchedSince_ >= watch_) watch(now);
}

// A late picture is only seen a little later, unless all of them are.
bool PlayoutClock::givesWay(Track track, double now) {
    return track == Track::Sound || now - lastSound_ > beginning || now - begun_ < beginning ||
           now - lastGoodPicture_ > longestStandstill;
}

void PlayoutClock::skip(double seconds, double now) {
    offset_ = goal_ = *offset_ - seconds;
    skipsBefore_ = now - *offset_;
    hasSkipped_ = true;
    watchedSince_ = now;
    needed_ = -INFINITY;
}

void PlayoutClock::watch(double now) {
    wasSteady_ = true;
    margin_ = std::max(leastMargin, margin_ - marginDecay * watch_);
    const bool isAhead = std::exchange(hasSenderWaited_, false);
    const double enough = needed_ + margin_;
    const double excess = now - begun_ < settling ? leastMargin : worthSkipping;
    if (!isAhead && *offset_ - enough > excess) return skip(*offset_ - enough, now);
    if (!isAhead) goal_ = enough;
    watchedSince_ = now;
    needed_ = -INFINITY;
}

void PlayoutClock::restart() {
    std::lock_guard lock(mutex_);
    offset_.reset();
    needed_ = -INFINITY;
    hasSenderWaited_ = false;
}

void PlayoutClock::senderWaited() {
    std::lock_guard lock(mutex_);
    hasSenderWaited_ = true;
}

std::optional<double> PlayoutClock::due(double time) const {
    std::lock_guard lock(mutex_);
    return offset_ && time >= skipsBefore_ ? std::optional(time + *offset_) : std::nullopt;
}

} // namespace vela
