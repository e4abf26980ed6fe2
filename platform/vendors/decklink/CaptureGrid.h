#pragma once

#include "platform/frames/MediaTime.h"

#include <mutex>
#include <vector>

namespace vela {

// Stamps captured frames with whole multiples of their duration, so that inputs that run in step stamp alike. Plain
// rounding would tear a pair apart whenever the signal's beat lies halfway between two multiples; so the grid is laid
// on the beat, and follows its drift. Signals that are out of step get a beat each. Safe from any thread.
class CaptureGrid {
public:
    static CaptureGrid& shared();
    MediaTime place(double hostSeconds, const MediaTime& frameDuration);

private:
    struct Beat {
        MediaTime frameDuration;
        int64_t frame;
        double seconds; // of that frame
    };
    std::mutex mutex_;
    std::vector<Beat> beats_;
};

} // namespace vela
