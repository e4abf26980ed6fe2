#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"

namespace vela {

// Turns coded pictures that come from elsewhere than a file into pixel buffers. Use it from one thread at a time.
class VideoDecoder {
public:
    // `format` with the codec and, where the codec needs one, its configuration. `lowDelay`: each picture comes out as
    // soon as it can, at the cost of less work done side by side.
    static Result<std::unique_ptr<VideoDecoder>>
    create(const FormatDescription& format, PixelFormat pixelFormat = PixelFormat::BGRA, bool lowDelay = true);
    virtual ~VideoDecoder() = default;

    // Takes one sample in decoding order and answers the pictures that are ready, in the order of presentation. An
    // error concerns this sample only.
    virtual Result<std::vector<SampleBufferRef>> decode(const SampleBufferRef& sample) = 0;
    // The pictures still inside. After that a new stream may begin, with a key frame.
    virtual std::vector<SampleBufferRef> finish() = 0;
};

} // namespace vela
