#include "app/kinds/devices/decklink/HYAlphaCompositingShader.h"

#include "platform/frames/PixelConversion.h"
#include "platform/frames/Vectorized.h"
#include "platform/threads/ParallelFor.h"

#include <algorithm>

namespace vela {

namespace {

// `inversion` is 0 or 255.
uint32_t alphaOf(const uint8_t* key, int x, uint32_t inversion) {
    const uint32_t luma = std::min(std::max(int(key[2 * x + 1]), 16), 235) - 16;
    return ((luma * 76309 + 0x8000) >> 16) ^ inversion; // × 255 / 219
}

// Nothing may be brighter than its alpha.
VELA_VECTORIZED void addKey(const uint8_t* key, uint32_t* __restrict pixels, int width, uint32_t inversion) {
    for (int x = 0; x < width; ++x) {
        const uint32_t alpha = alphaOf(key, x, inversion), color = pixels[x];
        const uint32_t red = std::min(color >> 16 & 0xff, alpha), green = std::min(color >> 8 & 0xff, alpha);
        pixels[x] = alpha << 24 | red << 16 | green << 8 | std::min(color & 0xff, alpha);
    }
}

VELA_VECTORIZED void multiplyByKey(const uint8_t* key, uint32_t* __restrict pixels, int width, uint32_t inversion) {
    for (int x = 0; x < width; ++x) {
        const uint32_t alpha = alphaOf(key, x, inversion);
        uint32_t redBlue = (pixels[x] & 0xff00ff) * alpha + 0x800080, green = (pixels[x] >> 8 & 0xff) * alpha + 0x80;
        redBlue = (redBlue + (redBlue >> 8 & 0xff00ff)) >> 8 & 0xff00ff;
        green = (green + (green >> 8)) & 0xff00;
        pixels[x] = alpha << 24 | redBlue | green;
    }
}

void stretchRow(const PixelBuffer& from, PixelBuffer& to, int y) {
    const auto nearest = [](int at, int64_t fromLength, int toLength) {
        return (2 * at + 1) * fromLength / (2 * toLength);
    };
    const auto* source = reinterpret_cast<const uint32_t*>(from.row(int(nearest(y, from.height(), to.height()))));
    auto* target = reinterpret_cast<uint32_t*>(to.row(y));
    for (int x = 0; x < to.width(); ++x) target[x] = source[nearest(x, from.width(), to.width())];
}

} // namespace

PixelBufferRef HYAlphaCompositingShader(const PixelBuffer& key, const PixelBuffer& fill, bool invertKeyMatte,
                                        bool multipliesFill) {
    if (key.format() != PixelFormat::UYVY || fill.format() != PixelFormat::UYVY) return nullptr;
    const auto colors = PixelBuffer::create(fill.size());
    const auto result = key.size() == fill.size() ? colors : PixelBuffer::create(key.size());
    if (!colors || !result || !convertPixels(fill, *colors)) return nullptr;
    result->attachments.opaque = false;
    result->attachments.pixelAspect = key.attachments.pixelAspect;

    constexpr int bandHeight = 32;
    parallelFor((key.height() + bandHeight - 1) / bandHeight, [&](int band) {
        for (int y = band * bandHeight; y < std::min(key.height(), (band + 1) * bandHeight); ++y) {
            if (result != colors) stretchRow(*colors, *result, y);
            auto* pixels = reinterpret_cast<uint32_t*>(result->row(y));
            const uint32_t inversion = invertKeyMatte ? 255 : 0;
            multipliesFill ? multiplyByKey(key.row(y), pixels, key.width(), inversion)
                           : addKey(key.row(y), pixels, key.width(), inversion);
        }
    });
    return result;
}

} // namespace vela
