#pragma once

#include "platform/media/Scaler.h"

namespace vela {

// Without an odd last column or row, unless that is all there is.
QSize evenSize(QSize size);

// Turns pictures of any size and format into frames for an encoder: fitted in with their own proportions, on black. One
// that is too large only by an odd column or row loses that and stays sharp. Use it from one thread at a time.
class PictureFitter {
public:
    // `format` is one of FFmpeg's pixel formats.
    PictureFitter(QSize size, int format) : size_(size), format_(format) {}

    // Null without memory.
    LibavPtr<AVFrame> fit(const PixelBufferRef& picture);

private:
    LibavPtr<AVFrame> share(const PixelBufferRef& picture) const;

    const QSize size_;
    const int format_;
    Scaler scaler_;
};

} // namespace vela
