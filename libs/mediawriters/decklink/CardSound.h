#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/media/Libav.h"

namespace vela {

// Turns pieces of sound that follow each other into one unbroken run in a card's format, on its first two channels.
class CardSound {
public:
    explicit CardSound(const AudioStreamDescription& format) : format_(format) {}
    // Stamped with the card's time, in which the pieces' 0 is `zero`. Null when there is nothing to play yet.
    SampleBufferRef convert(const SampleBuffer& piece, double zero);

private:
    const AudioStreamDescription format_;
    AudioStreamDescription from_;
    LibavPtr<SwrContext> resampler_;
    int64_t position_ = 0; // in the card's samples
};

} // namespace vela
