#pragma once

#include "app/core/rendering/NMVideoFrame.h"

namespace vela {

// A picture that may have fewer pixels than it stands for, as a large photo or a guest on a slow line. Whoever places,
// filters or records it finds the size for which it stands.
class ReducedFrame : public NMCoreImageFrame {
public:
    ReducedFrame(const PixelBufferRef& pixels, QSize size)
        : NMCoreImageFrame(Image(pixels).fitted(QRectF({}, size))), pixels_(pixels), size_(size) {}
    QSize videoSize() const override { return size_; }
    PixelBufferRef imageBuffer() const override { return pixels_; }

private:
    const PixelBufferRef pixels_;
    const QSize size_;
};

} // namespace vela
