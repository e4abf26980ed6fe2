#pragma once

#include "platform/frames/MediaTime.h"

namespace vela {

// Guesses how much room pictures will take.
class NMMOBandwidthEstimator {
public:
    // bit/s; -1 for a codec that it does not know, or a duration that is no positive number.
    static int64_t videoBitsPerSecondWithCodec(uint32_t codec, int width, int height, const MediaTime& frameDuration);
};

} // namespace vela
