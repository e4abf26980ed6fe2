#pragma once

#include "platform/frames/PixelBuffer.h"

#include <linux/videodev2.h>
#include <span>

namespace vela {

class VideoDecoder;

// Makes pixel buffers of what a camera's driver hands over. Use it from one thread at a time.
class V4L2Unpacker {
public:
    explicit V4L2Unpacker(const v4l2_pix_format& format);
    ~V4L2Unpacker();

    // Keeps none of the bytes. Null when they are no whole picture.
    PixelBufferRef unpack(std::span<const uint8_t> bytes);

private:
    PixelBufferRef decode(std::span<const uint8_t> bytes);
    PixelBufferRef convert(std::span<const uint8_t> bytes) const;
    bool copyPacked(std::span<const uint8_t> bytes, PixelBuffer& picture) const;
    bool copyPlanar(std::span<const uint8_t> bytes, PixelBuffer& picture) const;

    const v4l2_pix_format format_;
    const uint32_t subtype_;
    std::unique_ptr<VideoDecoder> decoder_;
    bool sendsEndMarks_ = false;
    int unmarked_ = 0; // pictures
};

} // namespace vela
