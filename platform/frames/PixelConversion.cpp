#include "platform/frames/PixelConversion.h"

#include "platform/frames/PixelMaker.h"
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

// The two weights from which a matrix follows, and how far its numbers reach.
struct MatrixKind {
    explicit MatrixKind(const PixelBuffer& buffer) {
        const QString& name = buffer.attachments.yCbCrMatrix;
        const bool is601 = name.isEmpty() ? buffer.height() <= 576 : name == QLatin1String("601");
        kr = is601 ? 0.299 : 0.2126, kb = is601 ? 0.114 : 0.0722;
        const bool isFull = buffer.format() == PixelFormat::NV12FullRange;
        luma = isFull ? 1 : 219 / 255.0, offset = isFull ? 0 : 16;
        const double chroma = isFull ? 1 : 224 / 255.0;
        u = chroma / (2 * (1 - kb)), v = chroma / (2 * (1 - kr));
    }
    double kr, kb, luma, u, v;
    int offset;
};

int fixed(double value) {
    return int(std::lround(value * (1 << fraction)));
}

// From RGB; `VideoColors` are the way back.
struct ColorMatrix {
    explicit ColorMatrix(const PixelBuffer& buffer) {
        const auto [kr, kb, luma, u, v, offset] = MatrixKind(buffer);
        const double kg = 1 - kr - kb;
        yR = fixed(kr * luma), yB = fixed(kb * luma), yG = fixed(luma) - yR - yB;
        uR = fixed(-kr * u), uG = fixed(-kg * u), uB = -uR - uG;
        vG = fixed(-kg * v), vB = fixed(-kb * v), vR = -vG - vB;
        lumaOffset = (offset << fraction) + (1 << (fraction - 1));
    }
    int yR, yG, yB, uR, uG, uB, vR, vG, vB, lumaOffset;
};

inline int clampByte(int value) {
    return value < 0 ? 0 : value > 255 ? 255 : value;
}

inline uint32_t toRgb(const VideoColors& m, int y, int u, int v) {
    int l = (y - m.offset) * m.luma + (1 << (fraction - 1));
    int r = clampByte((l + m.redV * v) >> fraction), b = clampByte((l + m.blueU * u) >> fraction);
    int g = clampByte((l + m.greenU * u + m.greenV * v) >> fraction);
    return 0xff000000u | uint32_t(r << 16 | g << 8 | b);
}

// Rows to BGRA.

VELA_VECTORIZED void readNv12(const VideoColors m, const uint8_t* y, const uint8_t* uv, uint32_t* __restrict to,
                              int width) {
    for (int i = 0; i < width / 2; ++i) {
        int u = uv[2 * i] - 128, v = uv[2 * i + 1] - 128;
        to[2 * i] = toRgb(m, y[2 * i], u, v);
        to[2 * i + 1] = toRgb(m, y[2 * i + 1], u, v);
    }
    if (width & 1) to[width - 1] = toRgb(m, y[width - 1], uv[width - 1] - 128, uv[width] - 128);
}

// Each pixel stands for two by two of the picture, which have one colour.
VELA_VECTORIZED void readHalf(const VideoColors m, const uint8_t* upper, const uint8_t* lower, const uint8_t* uv,
                              uint32_t* __restrict to, int width) {
    for (int i = 0; i < width; ++i) {
        int y = (upper[2 * i] + upper[2 * i + 1] + lower[2 * i] + lower[2 * i + 1] + 2) >> 2;
        to[i] = toRgb(m, y, uv[2 * i] - 128, uv[2 * i + 1] - 128);
    }
}

VELA_VECTORIZED void readHalfUyvy(const VideoColors m, const uint8_t* upper, const uint8_t* lower,
                                  uint32_t* __restrict to, int width) {
    for (int i = 0; i < width; ++i) {
        const uint8_t *a = upper + 4 * i, *b = lower + 4 * i; // U Y V Y
        to[i] = toRgb(m, (a[1] + a[3] + b[1] + b[3] + 2) >> 2, ((a[0] + b[0] + 1) >> 1) - 128,
                      ((a[2] + b[2] + 1) >> 1) - 128);
    }
}

VELA_VECTORIZED void convertPacked(const VideoColors m, uint32_t* pixels, int count) {
    for (int i = 0; i < count; ++i) {
        uint32_t p = pixels[i];
        pixels[i] = toRgb(m, int(p & 0xff), int(p >> 8 & 0xff) - 128, int(p >> 16 & 0xff) - 128);
    }
}

VELA_VECTORIZED void readUyvy(const VideoColors m, const uint8_t* from, uint32_t* __restrict to, int width) {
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

// `width` pixels from `x` on, which is even for video. Answers the picture's own memory when that is BGRA already, or
// as good for a target without alpha; else it writes them to `scratch`.
const uint32_t* readRow(const PixelBuffer& from, const VideoColors& matrix, int x, int y, int width, uint32_t* scratch,
                        bool wantsAlpha) {
    auto* row = reinterpret_cast<const uint32_t*>(from.row(y)) + x;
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
        readUyvy(matrix, from.row(y) + 2 * x, scratch, width);
        return scratch;
    case PixelFormat::NV12:
    case PixelFormat::NV12FullRange: {
        auto& chroma = from.plane(1);
        readNv12(matrix, from.row(y) + x, chroma.data + size_t(y / 2) * chroma.bytesPerRow + x, scratch, width);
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

void writeRows(PixelBuffer& to, const ColorMatrix& matrix, int x, int y, int width, RowPair rows) {
    int pairs = (width + 1) / 2;
    for (int k = 0; k < 2; ++k) {
        const uint32_t* row = k ? rows.lower : rows.upper;
        if (!row) continue;
        auto* target = reinterpret_cast<uint32_t*>(to.row(y + k)) + x;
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
            writeUyvy(matrix, row, to.row(y + k) + 2 * x, pairs);
            break;
        case PixelFormat::NV12:
        case PixelFormat::NV12FullRange:
            writeLuma(matrix, row, to.row(y + k) + x, width);
            break;
        }
    }
    if (to.planeCount() < 2) return;
    auto& plane = to.plane(1);
    writeChroma(matrix, rows.upper, rows.lower ? rows.lower : rows.upper,
                plane.data + size_t(y / 2) * plane.bytesPerRow + x, pairs);
}

bool isVideo(PixelFormat format) {
    return format == PixelFormat::UYVY || format == PixelFormat::NV12 || format == PixelFormat::NV12FullRange;
}

bool lacksAlpha(PixelFormat format) {
    return isVideo(format) || format == PixelFormat::BGRX;
}

void convertArea(const PixelBuffer& from, PixelBuffer& to, const QRect& area) {
    const VideoColors reading(from);
    const ColorMatrix writing(to);
    const bool isDirect = to.format() == PixelFormat::BGRA || to.format() == PixelFormat::BGRX;
    const int x = area.x(), width = area.width(), end = area.y() + area.height();
    thread_local std::vector<uint32_t> scratch;
    if (!isDirect && scratch.size() < size_t(width + 1) * 2) scratch.resize(size_t(width + 1) * 2);
    for (int y = area.y(); y < end; y += 2) {
        const uint32_t* rows[2] = {};
        for (int k = 0; k < 2 && y + k < end; ++k) {
            uint32_t* place =
                isDirect ? reinterpret_cast<uint32_t*>(to.row(y + k)) + x : scratch.data() + k * (width + 1);
            rows[k] = readRow(from, reading, x, y + k, width, place, !lacksAlpha(to.format()));
            if (isVideo(to.format())) rows[k] = evened(rows[k], place, width);
        }
        writeRows(to, writing, x, y, width, {rows[0], rows[1]});
    }
}

} // namespace

bool convertPixels(const PixelBuffer& from, PixelBuffer& to) {
    if (from.size() != to.size()) return false;
    QString wantedMatrix = to.attachments.yCbCrMatrix;
    to.attachments = from.attachments;
    to.attachments.yCbCrMatrix = isVideo(to.format()) ? wantedMatrix : QString();
    to.attachments.straightAlpha = false;
    to.attachments.others.remove(PixelMakerAttachment);
    to.attachments.opaque = from.attachments.opaque || lacksAlpha(from.format()) || lacksAlpha(to.format());
    if (hasPixelMaker(from)) {
        from.attachments.others.value(PixelMakerAttachment).value<PixelMaker>().write(to);
        return true;
    }
    constexpr int bandHeight = 32; // even, so that no pair of rows is cut
    parallelFor((from.height() + bandHeight - 1) / bandHeight, [&](int band) {
        convertArea(from, to, QRect(0, band * bandHeight, from.width(), bandHeight) & QRect({}, from.size()));
    });
    return true;
}

void convertPart(const PixelBuffer& from, PixelBuffer& to, const QRect& part) {
    convertArea(from, to, part);
}

void readPixels(const PixelBuffer& from, const QRect& part, uint8_t* to, int bytesPerRow) {
    const VideoColors matrix(from);
    // A column that shares its colour with the one before it is read beside that.
    const bool isCut = isVideo(from.format()) && part.x() % 2;
    for (int y = part.top(); y <= part.bottom(); ++y, to += bytesPerRow) {
        auto* row = reinterpret_cast<uint32_t*>(to);
        if (isCut) {
            uint32_t pair[2];
            readRow(from, matrix, part.x() - 1, y, 2, pair, true);
            row[0] = pair[1];
        }
        const int count = part.width() - isCut;
        const uint32_t* pixels = readRow(from, matrix, part.x() + isCut, y, count, row + isCut, true);
        if (pixels != row + isCut) std::memcpy(row, pixels, size_t(count) * 4);
    }
}

std::shared_ptr<PixelBuffer> halfSizedPixels(const PixelBuffer& video) {
    auto half = PixelBuffer::create({video.width() / 2, video.height() / 2});
    if (!half || !isVideo(video.format())) return nullptr;
    const VideoColors matrix(video);
    for (int y = 0; y < half->height(); ++y) {
        const uint8_t *upper = video.row(2 * y), *lower = video.row(2 * y + 1);
        auto* to = reinterpret_cast<uint32_t*>(half->row(y));
        if (video.planeCount() == 1)
            readHalfUyvy(matrix, upper, lower, to, half->width());
        else
            readHalf(matrix, upper, lower, video.plane(1).data + size_t(y) * video.plane(1).bytesPerRow, to,
                     half->width());
    }
    half->attachments.opaque = true;
    return half;
}

VideoColors::VideoColors(const PixelBuffer& video) {
    const auto [kr, kb, lumaRange, u, v, darkest] = MatrixKind(video);
    const double kg = 1 - kr - kb;
    offset = darkest, luma = fixed(1 / lumaRange), redV = fixed(1 / v), blueU = fixed(1 / u);
    greenU = fixed(-kb / kg / u), greenV = fixed(-kr / kg / v);
}

void VideoColors::convert(uint32_t* pixels, int count) const {
    convertPacked(*this, pixels, count);
}

bool hasUsualMatrix(const PixelBuffer& video) {
    const QString& name = video.attachments.yCbCrMatrix;
    return name.isEmpty() || name == QLatin1String(video.height() <= 576 ? "601" : "709");
}

PixelBufferRef convertedPixels(const PixelBufferRef& buffer, PixelFormat format) {
    if (!buffer || (buffer->format() == format && !buffer->attachments.straightAlpha)) return buffer;
    if (format == PixelFormat::BGRA) return PixelBuffer::bgra(buffer);
    auto result = PixelBuffer::create(buffer->size(), format);
    return result && convertPixels(*buffer, *result) ? result : nullptr;
}

VELA_VECTORIZED static void interleave(const uint8_t* u, const uint8_t* v, uint8_t* __restrict to, size_t pairs) {
    for (size_t i = 0; i < pairs; ++i) to[2 * i] = u[i], to[2 * i + 1] = v[i];
}

void interleaveColors(const uint8_t* u, const uint8_t* v, uint8_t* to, size_t pairs) {
    interleave(u, v, to, pairs);
}

void copyOpaque(const uint32_t* from, uint32_t* to, int width) {
    fillAlpha(from, to, width);
}

} // namespace vela
