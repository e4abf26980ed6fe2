#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"

namespace vela {

// Turns linear PCM of any layout, rate and channel count into the samples of a track: 'aac ', or 'lpcm' in
// another layout. Use it from one thread at a time.
class AudioEncoder {
public:
    // `format` names codec, rate and channels, and for linear PCM the layout. `bitRate` in bit/s, 0: the encoder's
    // choice.
    static Result<std::unique_ptr<AudioEncoder>> create(const AudioStreamDescription& format, int64_t bitRate = 0);
    virtual ~AudioEncoder() = default;

    virtual const std::shared_ptr<const FormatDescription>& format() const = 0;
    // Takes sound and answers the samples that are ready. The time of the first buffer counts; the rest follows on it,
    // except over gaps, which become silence as soon as they add up to more than 2 ms.
    virtual Result<std::vector<SampleBufferRef>> encode(const SampleBufferRef& sound) = 0;
    virtual Result<std::vector<SampleBufferRef>> finish() = 0;
};

} // namespace vela
