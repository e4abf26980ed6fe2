#pragma once

#include "platform/media/HdrToning.h"

namespace vela {

// Turns decoded pictures into pixel buffers of one size and format, as an ordinary screen shows them. Use it from one
// thread at a time.
class PictureConverter {
public:
    // An empty size keeps the one of each picture. Without a format, pictures become what is drawn with the least work:
    // NV12 when they are as good as that already, else BGRA.
    explicit PictureConverter(std::optional<PixelFormat> format, QSize size = {}) : format_(format), size_(size) {}

    // Null without memory, or for pictures that nothing can be made of.
    std::shared_ptr<PixelBuffer> convert(const AVFrame& frame);

private:
    bool staysVideo(const AVFrame& frame) const;

    const std::optional<PixelFormat> format_;
    const QSize size_;
    Scaler scaler_;
    HdrToning toning_;
};

} // namespace vela
