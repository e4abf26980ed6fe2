#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/threads/ParallelFor.h"

#include <algorithm>

namespace vela {

// Premultiplied BGRA pixels in memory, addressed by the coordinates of the picture that they are part of.
struct PixelRows {
    uint8_t* data = nullptr; // of the pixel at the area's top left
    int bytesPerRow = 0;
    QRect area;

    uint32_t* at(int x, int y) const {
        return reinterpret_cast<uint32_t*>(data + qsizetype(y - area.y()) * bytesPerRow) + (x - area.x());
    }
    // Only that part, which must lie inside.
    PixelRows part(const QRect& wanted) const {
        return {reinterpret_cast<uint8_t*>(at(wanted.x(), wanted.y())), bytesPerRow, wanted};
    }
};

// For a small picture nobody else is woken up.
inline int helpersFor(QSize size) {
    return int64_t(size.width()) * size.height() < 300'000 ? 0 : allHelpers;
}

// Calls `body(y, row)` for all rows of a BGRA buffer, on as many processors as that is worth.
template <typename Body> void forRows(PixelBuffer& buffer, Body body) {
    constexpr int bandHeight = 16;
    const auto draw = [&](int band) {
        int end = std::min(buffer.height(), (band + 1) * bandHeight);
        for (int y = band * bandHeight; y < end; ++y) body(y, reinterpret_cast<uint32_t*>(buffer.row(y)));
    };
    parallelFor((buffer.height() + bandHeight - 1) / bandHeight, draw, helpersFor(buffer.size()));
}
inline const uint32_t* pixelRow(const PixelBuffer& buffer, int y) {
    return reinterpret_cast<const uint32_t*>(buffer.row(y));
}

// The loops over single rows that most pictures spend their time in. `weight` is 0 to 256.
void clearRow(uint32_t* to, int count);
void copyRow(uint32_t* to, const uint32_t* from, int count);
// from * weight over to.
void overRow(uint32_t* to, const uint32_t* from, int count, int weight = 256);
// from over to as Qt rounds it, which differs by one now and then.
void overRowLikeQt(uint32_t* to, const uint32_t* from, int count);
// from * weight + to * (1 - weight).
void mixRow(uint32_t* to, const uint32_t* from, int count, int weight);
void scaleRow(uint32_t* pixels, int count, int weight);
// Keeps `to` as far as `from` is opaque.
void keepRow(uint32_t* to, const uint32_t* from, int count);
// Puts a premultiplied colour over all pixels.
void fillRows(const PixelRows& rows, uint32_t color, int weight);

} // namespace vela
