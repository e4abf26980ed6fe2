#pragma once

#include "platform/frames/MediaTime.h"

#include <optional>

namespace vela {

// Gives the frames of a run their times: from zero, always rising, in whole frames, and never far from the moments to
// which they belong, so that they stay with the sound.
class FrameGrid {
public:
    // For a frame that belongs `seconds` after the beginning. It follows the one before without a gap as long as that
    // is less than `tolerance` frames off, and less than anybody sees beside the sound. When it is later, slots stay
    // empty; when it is earlier, the one before was shorter than it told. One that belongs to its slot, too, gets none,
    // and neither does one from before the beginning. As no camera has quite our clock, what is off for long by most of
    // a frame, and by 25 ms, is brought back likewise.
    std::optional<MediaTime> place(double seconds, const MediaTime& duration, double tolerance);
    // Of the last frame.
    MediaTime end() const { return end_; }

private:
    MediaTime last_ = MediaTime::negativeInfinity(), end_ = MediaTime::zero();
    double usuallyLate_ = 0; // frames, of late
};

} // namespace vela
