#pragma once

#include "platform/graphics/Canvas.h"

#include <algorithm>
#include <cmath>

// Pictures for the tests, and their comparison.
namespace vela::testing {

// Soft colours with hard edges, so that a wrong pixel shows. With `alpha` some of it is transparent.
inline Image sample(QSize size, int seed = 0, bool alpha = false) {
    auto buffer = PixelBuffer::create(size);
    for (int y = 0; y < size.height(); ++y) {
        auto* row = reinterpret_cast<uint32_t*>(buffer->row(y));
        for (int x = 0; x < size.width(); ++x) {
            bool isLight = ((x + seed * 7) / 24 + y / 24) & 1;
            int opacity =
                alpha ? std::clamp(int(128 + 200 * std::sin(x * 0.02 + seed) * std::cos(y * 0.03)), 0, 255) : 255;
            row[x] = qPremultiply(qRgba(x * 255 / size.width(), isLight ? 220 : 40, y * 255 / size.height(), opacity));
        }
    }
    buffer->attachments.opaque = !alpha;
    return Image(PixelBufferRef(buffer));
}

// A picture as a display gives it out: its fourth bytes mean nothing, and would be seen through.
inline PixelBufferRef withoutAlpha(const PixelBufferRef& opaque) {
    auto bare = PixelBuffer::create(opaque->size(), PixelFormat::BGRX);
    for (int y = 0; y < bare->height(); ++y)
        for (int i = 0; i < 4 * bare->width(); ++i) bare->row(y)[i] = i % 4 == 3 ? 0 : opaque->row(y)[i];
    return bare;
}

inline uint32_t pixel(const PixelBufferRef& buffer, int x, int y) {
    return reinterpret_cast<const uint32_t*>(buffer->row(y))[x];
}

// The largest difference of any channel; 256 for pictures of different size.
inline int difference(const PixelBufferRef& a, const PixelBufferRef& b) {
    if (!a || !b || a->size() != b->size()) return 256;
    int largest = 0;
    for (int y = 0; y < a->height(); ++y) {
        for (int i = 0; i < a->width() * 4; ++i) largest = std::max(largest, std::abs(a->row(y)[i] - b->row(y)[i]));
    }
    return largest;
}

} // namespace vela::testing
