#pragma once

#include "platform/frames/MediaTime.h"

namespace vela {

// The slots of the program's frames on the host clock. Each is counted from the last change of the rate, so rounding
// never adds up. Only arithmetic: the caller tells the time.
class ProgramClock {
public:
    // The next slot is now. The master time counts from the first start.
    void start(uint64_t now, const MediaTime& frameDuration);
    // The next slot lies one such duration, which is positive, after the last.
    void setFrameDuration(const MediaTime& frameDuration);
    const MediaTime& frameDuration() const { return frameDuration_; }

    uint64_t lastSlot() const { return slot(next_ - 1); }
    uint64_t nextSlot() const { return slot(next_); }
    void advance() { ++next_; }
    // Seconds, of the next slot.
    double masterTime() const;
    // For how many slots the picture of the next one stands when it is ready at `end`: one more for each further slot
    // that is then more than a quarter of a period old.
    int64_t slotsCovered(uint64_t end) const;
    // When work for the next slot begins: a quarter of a period before it.
    uint64_t wakeTime() const;

private:
    uint64_t slot(int64_t number) const;
    double period() const { return frameDuration_.seconds() * 1e9; }

    MediaTime frameDuration_;
    uint64_t outputStartCPUTime_ = 0, anchor_ = 0;
    int64_t next_ = 0; // slots after the anchor
};

} // namespace vela
