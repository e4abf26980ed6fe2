#pragma once

#include "platform/media/Libav.h"

#include <array>
#include <vector>

namespace vela {

// The processor's H.264 decoder. What can't be decoded gives no picture.
class PictureDecoder {
public:
    PictureDecoder();
    using Pictures = std::vector<LibavPtr<AVFrame>>;
    // The pictures that are ready, each with its packet's number as time stamp.
    Pictures decode(const QByteArray& packet, int64_t number);
    Pictures finish();

private:
    Pictures takePictures();
    LibavPtr<AVCodecContext> context_;
    LibavPtr<AVPacket> packet_;
};

// A picture as somebody sees it from afar: the means of some places, in light and both colours.
using DistantView = std::array<uint8_t, 3 * 256>;
DistantView distantView(const AVFrame& picture); // NV12 or YUV420P

// Whether they show the same. Coarse coding changes less than this allows.
bool areAlike(const DistantView& one, const DistantView& other);

} // namespace vela
