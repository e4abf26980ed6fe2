#pragma once

#include "platform/frames/SampleBuffer.h"

#include <map>

namespace vela {

// Finds the key and the fill of equal time among the last few frames of both. For one thread at a time.
class KeyFillPairing {
public:
    enum Input { Key, Fill };
    struct Pair {
        PixelBufferRef key, fill;
    };

    // The pair that this frame completes. It is given once, and all that is older goes with it.
    std::optional<Pair> add(Input input, const MediaTime& time, const PixelBufferRef& picture);

private:
    std::map<MediaTime, PixelBufferRef> stores_[2];
};

} // namespace vela
