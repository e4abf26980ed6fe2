#pragma once

#include "platform/audio/AudioBufferList.h"

namespace vela {

// Someone to whom the engine's real-time thread hands a mix as soon as it is rendered. Both functions run on that
// thread: they must not allocate, lock, log or wait.
class RealtimeMixOutput {
public:
    virtual ~RealtimeMixOutput() = default;
    // The mix that is wanted now; any number that is no mix for none.
    virtual uint32_t wantedMix() const = 0;
    // Two channels of planar floats. What is answered beside 0 is reported.
    virtual AudioStatus take(const AudioBufferList& list, uint32_t frames) = 0;
};

} // namespace vela
