#pragma once

#include "frames/PixelBuffer.h"
#include "media/Libav.h"

#include <optional>

namespace vela {

// Turns decoded pictures into pixel buffers of one size and format. Use it from one thread at a time.
class PictureConverter {
public:
    // An empty size keeps the one of each picture.
    explicit PictureConverter(PixelFormat format, QSize size = {}) : format_(format), size_(size) {}

    // Null without memory, or for pictures that nothing can be made of.
    PixelBufferRef convert(const AVFrame& frame);

private:
    // What the scaler was made for.
    struct Kind {
        int width, height, format, matrix;
        bool isFullRange;
        QSize size;
        bool operator==(const Kind&) const = default;
    };
    bool prepare(const Kind& kind);

    const PixelFormat format_;
    const QSize size_;
    std::optional<Kind> kind_;
    LibavPtr<SwsContext> scaler_;
    LibavPtr<AVFrame> target_;
};

} // namespace vela
