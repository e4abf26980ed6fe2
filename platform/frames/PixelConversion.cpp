#include "platform/frames/PixelConversion.h"

#include "platform/frames/Vectorized.h"
#include "platform/threads/ParallelFor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Every conversion goes through rows of premultiplied BGRA: one reader and one writer for each format. A BGRA pixel is
// a 32-bit number with alpha in the highest byte.
namespace vela {

namespace {

constexpr int fraction = 13; // bits behind the point in the colour matrices

// Coefficients for both ways between Y'CbCr and R'G'B'.
struct ColorMatrix {
    int offset, luma, redV, greenU, greenV, blueU;      // to RGB
    int yR, yG, yB, uR, uG, uB, vR, vG, vB, lumaOffset; // from RGB
};

ColorMatrix colorMatrix(const PixelBuffer& buffer) {
    const QString& name = buffer.attachments.yCbCrMatrix;
    bool is601 = name.isEmpty() ? buffer.height() <= 576 : name == QLatin1String("601");
    double kr = is601 ? 0.299 : 0.2126, kb = is601 ? 0.114 : 0.0722, kg = 1 - kr - kb;
    bool full = buffer.format() == PixelFormat::NV12FullRange;
    double y = full ? 1 : 219 / 255.0, c = full ? 1 : 224 / 255.0;
    int offset = full ? 0 : 16;
    auto fixed = [](double value) { return int(std::lround(value * (1 << fraction))); };
    double u = c / (2 * (1 - kb)), v = c / (2 * (1 - kr));
    ColorMatrix m{offset, fixed(1 / y), fixed(1 / v), fixed(-kb / kg / u), fixed(-kr / kg / v), fixed(1 / u)};
    m.yR = fixed(kr * y), m.yB = fixed(kb * y), m.yG = fixed(y) - m.yR - m.yB;
    m.uR = fixed(-kr * u), m.uG = fixed(-kg * u), m.uB = -m.uR - m.uG;
    m.vG = fixed(-kg * v), m.vB = fixed(-kb * v), m.vR = -m.vG - m.vB;
    m.lumaOffset = (offset << fraction) + (1 << (fraction - 1));
    return m;
}

inline int clampByte(int value) {
    return value < 0 ? 0 : value > 255 ? 255 : value;
}

inline uint32_t toRgb(const ColorMatrix& m, int y, int u, int v) {
    int l = (y - m.offset) * m.luma + (1 << (fraction - 1));
    int r = clampByte((l + m.redV * v) >> fraction), b = clampByte((l + m.blueU * u) >> fraction);
    int g = clampByte((l + m.greenU * u + m.greenV * v) >> fraction);
    return 0xff000000u | uint32_t(r << 16 | g << 8 | b);
}

// Rows to BGRA.

VELA_VECTORIZED void readNv12(const ColorMatrix m, const uint8_t* y, const uint8_t* uv, uint32_t* __restrict to,
                              int width) {
    for (int i = 0; i < width / 2; ++i) {
        int u = uv[2 * i] - 128, v = uv[2 * i + 1] - 128;
        to[2 * i] = toRgb(m, y[2 * i], u, v);
        to[2 * i + 1] = toRgb(m, y[2 * i + 1], u, v);
    }
    if (width & 1) to[width - 1] = toRgb(m, y[width - 1], uv[width - 1] - 128, uv[width] - 128);
}

VELA_VECTORIZED void readUyvy(const ColorMatrix m, const uint8_t* from, uint32_t* __restrict to, int width) {
    for (int i = 0; i < width / 2; ++i) {
        int u = from[4 * i] - 128, v = from[4 * i + 2] - 128;
        to[2 * i] = toRgb(m, from[4 * i + 1], u, v);
        to[2 * i + 1] = toRgb(m, from[4 * i + 3], u, v);
    }
    const uint8_t* last = from + (width / 2) * 4;
    if (width & 1) to[width - 1] = toRgb(m, last[1], last[0] - 128, last[2] - 128);
}

VELA_VECTORIZED void fillAlpha(const uint32_t* from, uint32_t* to, int width) {
#pragma GCC ivdep
    for (int i = 0; i < width; ++i) to[i] = from[i] | 0xff000000u;
}

inline uint32_t swapRedAndBlue(uint32_t p) {
    return (p & 0xff00ff00u) | (p & 0xff) << 16 | (p >> 16 & 0xff);
}
inline uint32_t reverseBytes(uint32_t p) {
    return p << 24 | (p & 0xff00) << 8 | (p >> 8 & 0xff00) | p >> 24;
}

VELA_VECTORIZED void swapRow(const uint32_t* from, uint32_t* __restrict to, int width) {
    for (int i = 0; i < width; ++i) to[i] = swapRedAndBlue(from[i]);
}

VELA_VECTORIZED void reverseRow(const uint32_t* from, uint32_t* __restrict to, int width) {
    for (int i = 0; i < width; ++i) to[i] = reverseBytes(from[i]);
}

VELA_VECTORIZED void premultiplyRow(uint32_t* pixels, int width) {
    for (int i = 0; i < width; ++i) {
        uint32_t p = pixels[i], a = p >> 24;
        uint32_t redBlue = (p & 0xff00ff) * a + 0x800080, green = (p >> 8 & 0xff) * a + 0x80;
        redBlue = (redBlue + (redBlue >> 8 & 0xff00ff)) >> 8 & 0xff00ff;
        green = (green + (green >> 8)) & 0xff00;
        pixels[i] = a << 24 | redBlue | green;
    }
}

// The row itself when it is BGRA already, or as good for a target without alpha; else written to `scratch`.
const uint32_t* readRow(const PixelBuffer& from, const ColorMatrix& matrix, int y, uint32_t* scratch, bool wantsAlpha) {
    auto* row = reinterpret_cast<const uint32_t*>(from.row(y));
    int width = from.width();
    switch (from.format()) {
    case PixelFormat::BGRA:
        if (!from.attachments.straightAlpha) return row;
        std::memcpy(scratch, row, size_t(width) * 4);
        break;
    case PixelFormat::BGRX:
        if (!wantsAlpha) return row;
        fillAlpha(row, scratch, width);
        return scratch;
    case PixelFormat::RGBA:
        swapRow(row, scratch, width);
        break;
    case PixelFormat::ARGB:
        reverseRow(row, scratch, width);
        break;
    case PixelFormat::UYVY:
        readUyvy(matrix, from.row(y), scratch, width);
        return scratch;
    case PixelFormat::NV12:
    case PixelFormat::NV12FullRange: {
        auto& chroma = from.plane(1);
        readNv12(matrix, from.row(y), chroma.data + size_t(y / 2) * chroma.bytesPerRow, scratch, width);
        return scratch;
    }
    }
    if (from.attachments.straightAlpha) premultiplyRow(scratch, width);
    return scratch;
}

// Rows from BGRA.

inline int red(uint32_t p) {
    return p >> 16 & 0xff;
}
inline int green(uint32_t p) {
    return p >> 8 & 0xff;
}
inline int blue(uint32_t p) {
    return p & 0xff;
}
inline uint8_t luma(const ColorMatrix& m, uint32_t p) {
    return uint8_t((m.yR * red(p) + m.yG * green(p) + m.yB * blue(p) + m.lumaOffset) >> fraction);
}
// Chroma of colours that are sums of 1 << `more` pixels.
inline uint8_t chroma(int weightR, int weightG, int weightB, int r, int g, int b, int more) {
    int value = weightR * r + weightG * g + weightB * b + (1 << (fraction + more - 1));
    return uint8_t(clampByte(128 + (value >> (fraction + more))));
}

VELA_VECTORIZED void writeLuma(const ColorMatrix m, const uint32_t* from, uint8_t* __restrict to, int width) {
    for (int i = 0; i < width; ++i) to[i] = luma(m, from[i]);
}

// From two rows that have an even number of pixels.
VELA_VECTORIZED void writeChroma(const ColorMatrix m, const uint32_t* upper, const uint32_t* lower,
                                 uint8_t* __restrict to, int pairs) {
    for (int i = 0; i < pairs; ++i) {
        uint32_t a = upper[2 * i], b = upper[2 * i + 1], c = lower[2 * i], d = lower[2 * i + 1];
        int r = red(a) + red(b) + red(c) + red(d), g = green(a) + green(b) + green(c) + green(d);
        int l = blue(a) + blue(b) + blue(c) + blue(d);
        to[2 * i] = chroma(m.uR, m.uG, m.uB, r, g, l, 2);
        to[2 * i + 1] = chroma(m.vR, m.vG, m.vB, r, g, l, 2);
    }
}

VELA_VECTORIZED void writeUyvy(const ColorMatrix m, const uint32_t* from, uint8_t* __restrict to, int pairs) {
    for (int i = 0; i < pairs; ++i) {
        uint32_t a = from[2 * i], b = from[2 * i + 1];
        int r = red(a) + red(b), g = green(a) + green(b), l = blue(a) + blue(b);
        to[4 * i] = chroma(m.uR, m.uG, m.uB, r, g, l, 1);
        to[4 * i + 1] = luma(m, a);
        to[4 * i + 2] = chroma(m.vR, m.vG, m.vB, r, g, l, 1);
        to[4 * i + 3] = luma(m, b);
    }
}

// Two rows that belong together, the second one null below an odd height. They lie in `scratch` wherever the writer
// needs an even width that the picture lacks.
struct RowPair {
    const uint32_t* upper;
    const uint32_t* lower;
};

const uint32_t* evened(const uint32_t* row, uint32_t* scratch, int width) {
    if (!(width & 1)) return row;
    if (row != scratch) std::memcpy(scratch, row, size_t(width) * 4);
    scratch[width] = scratch[width - 1];
    return scratch;
}

void writeRows(PixelBuffer& to, const ColorMatrix& matrix, int y, RowPair rows) {
    int width = to.width(), pairs = (width + 1) / 2;
    for (int k = 0; k < 2; ++k) {
        const uint32_t* row = k ? rows.lower : rows.upper;
        if (!row) continue;
        auto* target = reinterpret_cast<uint32_t*>(to.row(y + k));
        switch (to.format()) {
        case PixelFormat::BGRA:
        case PixelFormat::BGRX:
            if (row != target) std::memcpy(target, row, size_t(width) * 4);
            break;
        case PixelFormat::RGBA:
            swapRow(row, target, width);
            break;
        case PixelFormat::ARGB:
            reverseRow(row, target, width);
            break;
        case PixelFormat::UYVY:
            writeUyvy(matrix, row, to.row(y + k), pairs);
            break;
        case PixelFormat::NV12:
        case PixelFormat::NV12FullRange:
            writeLuma(matrix, row, to.row(y + k), width);
            break;
        }
    }
    if (to.planeCount() < 2) return;
    auto& plane = to.plane(1);
    writeChroma(matrix, rows.upper, rows.lower ? rows.lower : rows.upper,
                plane.data + size_t(y / 2) * plane.bytesPerRow, pairs);
}

bool isVideo(PixelFormat format) {
    return format == PixelFormat::UYVY || format == PixelFormat::NV12 || format == PixelFormat::NV12FullRange;
}

bool lacksAlpha(PixelFormat format) {
    return isVideo(format) || format == PixelFormat::BGRX;
}

} // namespace

bool convertPixels(const PixelBuffer& from, PixelBuffer& to) {
    if (from.size() != to.size()) return false;
    QString wantedMatrix = to.attachments.yCbCrMatrix;
    to.attachments = from.attachments;
    to.attachments.yCbCrMatrix = isVideo(to.format()) ? wantedMatrix : QString();
    to.attachments.straightAlpha = false;
    to.attachments.opaque = from.attachments.opaque || lacksAlpha(from.format()) || lacksAlpha(to.format());
    ColorMatrix reading = colorMatrix(from), writing = colorMatrix(to);
    int width = from.width(), height = from.height();
    bool direct = to.format() == PixelFormat::BGRA || to.format() == PixelFormat::BGRX;
    constexpr int bandHeight = 32; // even, so that no pair of rows is cut
    parallelFor((height + bandHeight - 1) / bandHeight, [&](int band) {
        std::vector<uint32_t> scratch(direct ? 0 : size_t(width + 1) * 2);
        int end = std::min(height, (band + 1) * bandHeight);
        for (int y = band * bandHeight; y < end; y += 2) {
            const uint32_t* rows[2] = {};
            for (int k = 0; k < 2 && y + k < end; ++k) {
                uint32_t* place =
                    direct ? reinterpret_cast<uint32_t*>(to.row(y + k)) : scratch.data() + k * (width + 1);
                rows[k] = readRow(from, reading, y + k, place, !lacksAlpha(to.format()));
                if (isVideo(to.format())) rows[k] = evened(rows[k], place, width);
            }
            writeRows(to, writing, y, {rows[0], rows[1]});
        }
    });
    return true;
}

PixelBufferRef convertedPixels(const PixelBufferRef& buffer, PixelFormat format) {
    if (!buffer || (buffer->format() == format && !buffer->attachments.straightAlpha)) return buffer;
    auto result = PixelBuffer::create(buffer->size(), format);
    if (!result || !convertPixels(*buffer, *result)) return nullptr;
    return result;
}

void copyOpaque(const uint32_t* from, uint32_t* to, int width) {
    fillAlpha(from, to, width);
}

} // namespace vela
