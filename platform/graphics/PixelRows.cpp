#include "platform/graphics/PixelRows.h"

#include "platform/frames/Vectorized.h"

#include <cstring>

namespace vela {

namespace {

// All four channels times factor / 255, rounded.
inline uint32_t times255(uint32_t pixel, uint32_t factor) {
    uint32_t redBlue = (pixel & 0xff00ff) * factor + 0x800080;
    uint32_t alphaGreen = (pixel >> 8 & 0xff00ff) * factor + 0x800080;
    redBlue = (redBlue + (redBlue >> 8 & 0xff00ff)) >> 8 & 0xff00ff;
    alphaGreen = (alphaGreen + (alphaGreen >> 8 & 0xff00ff)) & 0xff00ff00;
    return redBlue | alphaGreen;
}

// All four channels times factor / 256, rounded.
inline uint32_t times256(uint32_t pixel, uint32_t factor) {
    uint32_t redBlue = ((pixel & 0xff00ff) * factor + 0x800080) >> 8 & 0xff00ff;
    uint32_t alphaGreen = ((pixel >> 8 & 0xff00ff) * factor + 0x800080) & 0xff00ff00;
    return redBlue | alphaGreen;
}

inline uint32_t times255LikeQt(uint32_t pixel, uint32_t factor) {
    uint32_t redBlue = (pixel & 0xff00ff) * factor, alphaGreen = (pixel >> 8 & 0xff00ff) * factor;
    redBlue = (redBlue + (redBlue >> 8 & 0xff00ff) + 0x800080) >> 8 & 0xff00ff;
    alphaGreen = (alphaGreen + (alphaGreen >> 8 & 0xff00ff) + 0x800080) & 0xff00ff00;
    return redBlue | alphaGreen;
}

// Most graphics are wholly clear or wholly opaque for long stretches, which are skipped and copied.
template <uint32_t (*times)(uint32_t pixel, uint32_t factor)>
[[gnu::always_inline]] inline void over(uint32_t* __restrict to, const uint32_t* __restrict from, int count) {
    constexpr int stretch = 64;
    for (int start = 0; start < count; start += stretch) {
        int end = count < start + stretch ? count : start + stretch;
        uint32_t any = 0, all = ~0u;
        for (int i = start; i < end; ++i) any |= from[i], all &= from[i];
        if (any == 0) continue;
        if (all >> 24 == 255) {
            for (int i = start; i < end; ++i) to[i] = from[i];
        } else {
            for (int i = start; i < end; ++i) to[i] = from[i] + times(to[i], 255 - (from[i] >> 24));
        }
    }
}

VELA_VECTORIZED void overOpaque(uint32_t* __restrict to, const uint32_t* __restrict from, int count) {
    over<times255>(to, from, count);
}

VELA_VECTORIZED void overOpaqueLikeQt(uint32_t* __restrict to, const uint32_t* __restrict from, int count) {
    over<times255LikeQt>(to, from, count);
}

VELA_VECTORIZED void overFaded(uint32_t* __restrict to, const uint32_t* __restrict from, int count, uint32_t weight) {
    for (int i = 0; i < count; ++i) {
        uint32_t pixel = times256(from[i], weight);
        to[i] = pixel + times255(to[i], 255 - (pixel >> 24));
    }
}

VELA_VECTORIZED void mix(uint32_t* __restrict to, const uint32_t* __restrict from, int count, uint32_t weight) {
    for (int i = 0; i < count; ++i) {
        uint32_t a = from[i], b = to[i], rest = 256 - weight;
        uint32_t redBlue = ((a & 0xff00ff) * weight + (b & 0xff00ff) * rest + 0x800080) >> 8 & 0xff00ff;
        uint32_t alphaGreen = ((a >> 8 & 0xff00ff) * weight + (b >> 8 & 0xff00ff) * rest + 0x800080) & 0xff00ff00;
        to[i] = redBlue | alphaGreen;
    }
}

VELA_VECTORIZED void scale(uint32_t* pixels, int count, uint32_t weight) {
    for (int i = 0; i < count; ++i) pixels[i] = times256(pixels[i], weight);
}

VELA_VECTORIZED void keep(uint32_t* __restrict to, const uint32_t* __restrict from, int count) {
    for (int i = 0; i < count; ++i) to[i] = times255(to[i], from[i] >> 24);
}

} // namespace

void clearRow(uint32_t* to, int count) {
    std::memset(to, 0, size_t(count) * 4);
}
void copyRow(uint32_t* to, const uint32_t* from, int count) {
    std::memcpy(to, from, size_t(count) * 4);
}

void overRow(uint32_t* to, const uint32_t* from, int count, int weight) {
    if (weight >= 256)
        overOpaque(to, from, count);
    else if (weight > 0)
        overFaded(to, from, count, uint32_t(weight));
}

void overRowLikeQt(uint32_t* to, const uint32_t* from, int count) {
    overOpaqueLikeQt(to, from, count);
}

void mixRow(uint32_t* to, const uint32_t* from, int count, int weight) {
    if (weight >= 256)
        copyRow(to, from, count);
    else if (weight > 0)
        mix(to, from, count, uint32_t(weight));
}

void scaleRow(uint32_t* pixels, int count, int weight) {
    if (weight < 256) scale(pixels, count, uint32_t(weight < 0 ? 0 : weight));
}

void keepRow(uint32_t* to, const uint32_t* from, int count) {
    keep(to, from, count);
}

void fillRows(const PixelRows& rows, uint32_t color, int weight) {
    scaleRow(&color, 1, weight);
    for (int y = rows.area.top(); y <= rows.area.bottom(); ++y) {
        uint32_t* row = rows.at(rows.area.x(), y);
        for (int x = 0; x < rows.area.width(); ++x) row[x] = color + times255(row[x], 255 - (color >> 24));
    }
}

} // namespace vela
