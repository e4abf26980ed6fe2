#include "platform/graphics/QuickScaling.h"

#include "platform/frames/PixelConversion.h"
#include "platform/frames/PixelMaker.h"
#include "platform/frames/Vectorized.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/Sampler.h"

namespace vela {

namespace {

// Of each of the four channels, rounded up and down.
inline uint32_t meanUp(uint32_t a, uint32_t b) {
    return (a | b) - ((a ^ b) >> 1 & 0x7f7f7f7f);
}
inline uint32_t meanDown(uint32_t a, uint32_t b) {
    return (a & b) + ((a ^ b) >> 1 & 0x7f7f7f7f);
}

VELA_VECTORIZED void halveRows(const uint32_t* __restrict upper, const uint32_t* __restrict lower,
                               uint32_t* __restrict to, int count, uint32_t leastAlpha) {
    for (int i = 0; i < count; ++i)
        to[i] = meanDown(meanUp(upper[2 * i], lower[2 * i]), meanUp(upper[2 * i + 1], lower[2 * i + 1])) | leastAlpha;
}

// An odd last row or column is left out.
PixelBufferRef halved(const PixelBuffer& picture) {
    const auto half = PixelBuffer::create({picture.width() / 2, picture.height() / 2});
    if (!half) return nullptr;
    half->attachments.opaque = picture.attachments.opaque;
    const uint32_t leastAlpha = picture.format() == PixelFormat::BGRX ? 0xff000000 : 0;
    const auto row = [&](int y) { return reinterpret_cast<const uint32_t*>(picture.row(y)); };
    for (int y = 0; y < half->height(); ++y)
        halveRows(row(2 * y), row(2 * y + 1), reinterpret_cast<uint32_t*>(half->row(y)), half->width(), leastAlpha);
    return half;
}

} // namespace

PixelBufferRef quicklyScaled(const PixelBufferRef& picture, QSize size) {
    if (size.isEmpty()) return nullptr;
    const auto isTwiceAsLarge = [size](const PixelBufferRef& than) {
        return than->width() >= 2 * size.width() && than->height() >= 2 * size.height();
    };
    PixelBufferRef near = picture;
    const bool isVideo = near && (near->format() == PixelFormat::NV12 || near->format() == PixelFormat::UYVY);
    // All who show a film share its half. The program's own picture is left alone: no output may wait for a view.
    if (isVideo && isTwiceAsLarge(near))
        near = hasPixelMaker(*near) ? halfSizedPixels(*near) : reduced(near, 1, 1);
    else if (near && near->format() != PixelFormat::BGRX)
        near = PixelBuffer::bgra(near);
    while (near && isTwiceAsLarge(near)) near = halved(*near);
    if (!near || near->size() == size) return PixelBuffer::bgra(near);
    Canvas canvas(size);
    canvas.drawImage(near, QRectF({}, size), {.sampling = Sampling::Linear}); // which is at most twice as large
    return canvas.finish();
}

} // namespace vela
