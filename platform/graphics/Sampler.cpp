#include "platform/graphics/Sampler.h"

#include "platform/frames/PixelConversion.h"
#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vela {

namespace {

constexpr int chunk = 256; // pixels at a time, so that all scratch rows stay in the nearest cache

// Where one chunk of a row is read, in the memory of the picture.
struct Ray {
    float x, y, w, stepX, stepY, stepW;
    float smallestX, smallestY, largestX, largestY;
    int lastX, lastY, mask; // in 256ths of a pixel
    int stride;
};

// The upper left one of the four pixels around each place, and the weights of the right and the lower ones, once for
// each channel.
struct Places {
    alignas(64) int offset[chunk];
    alignas(64) uint32_t fractionX[chunk], fractionY[chunk];
};

// The order of the comparisons turns what is not a number into the first pixel.
inline void place(const Ray& ray, Places& places, int i, float x, float y) {
    int fixedX = int(std::min(ray.largestX, std::max(ray.smallestX, x)) * 256) & ray.mask;
    int fixedY = int(std::min(ray.largestY, std::max(ray.smallestY, y)) * 256) & ray.mask;
    fixedX = std::min(fixedX, ray.lastX), fixedY = std::min(fixedY, ray.lastY);
    places.offset[i] = (fixedY >> 8) * ray.stride + (fixedX >> 8);
    places.fractionX[i] = uint32_t(fixedX & 255) * 0x01010101;
    places.fractionY[i] = uint32_t(fixedY & 255) * 0x01010101;
}

VELA_VECTORIZED void placeAffine(const Ray ray, Places& places, int count) {
    for (int i = 0; i < count; ++i) place(ray, places, i, ray.x + ray.stepX * i, ray.y + ray.stepY * i);
}

VELA_VECTORIZED void placePerspective(const Ray ray, Places& places, int count) {
    for (int i = 0; i < count; ++i) {
        float w = 1 / (ray.w + ray.stepW * i);
        place(ray, places, i, (ray.x + ray.stepX * i) * w, (ray.y + ray.stepY * i) * w);
    }
}

struct Corners {
    alignas(64) uint32_t topLeft[chunk], topRight[chunk], bottomLeft[chunk], bottomRight[chunk];
};

void gather(const uint32_t* pixels, int stride, const Places& places, Corners& corners, int count) {
    for (int i = 0; i < count; ++i) {
        const uint32_t* at = pixels + places.offset[i];
        if (i % 4 == 0) __builtin_prefetch(at + 4 * stride); // what the next rows read, which turned pictures scatter
        uint64_t top, bottom;                                // two pixels at once
        std::memcpy(&top, at, 8);
        std::memcpy(&bottom, at + stride, 8);
        corners.topLeft[i] = uint32_t(top), corners.topRight[i] = uint32_t(top >> 32);
        corners.bottomLeft[i] = uint32_t(bottom), corners.bottomRight[i] = uint32_t(bottom >> 32);
    }
}

// Over single bytes, since 16 bits are enough for their products.
VELA_VECTORIZED void interpolate(const uint8_t* __restrict topLeft, const uint8_t* __restrict topRight,
                                 const uint8_t* __restrict bottomLeft, const uint8_t* __restrict bottomRight,
                                 const uint8_t* __restrict fractionX, const uint8_t* __restrict fractionY,
                                 uint8_t* __restrict to, int count) {
    for (int i = 0; i < count; ++i) {
        uint16_t right = fractionX[i], left = 256 - right, below = fractionY[i], above = 256 - below;
        uint16_t top = uint16_t(topLeft[i] * left + topRight[i] * right + 128) >> 8;
        uint16_t bottom = uint16_t(bottomLeft[i] * left + bottomRight[i] * right + 128) >> 8;
        to[i] = uint8_t(uint16_t(top * above + bottom * below + 128) >> 8);
    }
}

// Mixes rows of pictures that are not turned, where all pixels of a row lie between the same two rows: those are mixed
// first, then what lies side by side.
VELA_VECTORIZED void mixRows(const uint8_t* __restrict upper, const uint8_t* __restrict lower, uint16_t below,
                             uint8_t* __restrict to, int count) {
    uint16_t above = 256 - below;
    for (int i = 0; i < count; ++i) to[i] = uint8_t(uint16_t(upper[i] * above + lower[i] * below + 128) >> 8);
}

void gatherPairs(const uint32_t* pixels, const Places& places, Corners& corners, int count) {
    for (int i = 0; i < count; ++i) {
        uint64_t pair;
        std::memcpy(&pair, pixels + places.offset[i], 8);
        corners.topLeft[i] = uint32_t(pair), corners.topRight[i] = uint32_t(pair >> 32);
    }
}

VELA_VECTORIZED void mixPairs(const uint8_t* __restrict left, const uint8_t* __restrict right,
                              const uint8_t* __restrict fraction, uint8_t* __restrict to, int count) {
    for (int i = 0; i < count; ++i) {
        to[i] = uint8_t(uint16_t(left[i] * (256 - fraction[i]) + right[i] * fraction[i] + 128) >> 8);
    }
}

const uint8_t* bytes(const uint32_t* pixels) {
    return reinterpret_cast<const uint8_t*>(pixels);
}

// A picture of at least two pixels each way, since four are read at a time.
Raster widened(const Raster& picture) {
    QSize size = picture.buffer->size();
    if (size.width() > 1 && size.height() > 1) return picture;
    const auto narrow = PixelBuffer::bgra(picture.buffer);
    auto wide = PixelBuffer::create(size.expandedTo({2, 2}));
    if (!narrow || !wide) return {};
    for (int y = 0; y < wide->height(); ++y) {
        auto* from = pixelRow(*narrow, std::min(y, size.height() - 1));
        auto* to = reinterpret_cast<uint32_t*>(wide->row(y));
        for (int x = 0; x < wide->width(); ++x) to[x] = from[std::min(x, size.width() - 1)];
    }
    return {wide, picture.origin};
}

double cross(QPointF a, QPointF b) {
    return a.x() * b.y() - a.y() * b.x();
}

} // namespace

struct Sampler::Scratch {
    Places places;
    Corners corners;
    alignas(64) uint32_t pixels[chunk];
};

Sampler::Sampler(const Raster& picture, const QRectF& source, const QTransform& transform, bool smooth)
    : picture_(widened(picture)), isAffine_(transform.isAffine()), smooth_(smooth) {
    bool invertible = false;
    QTransform back = transform.inverted(&invertible);
    if (!invertible || source.isEmpty() || !picture_.buffer) return;

    QPointF corners[4] = {source.topLeft(), source.bottomLeft(), source.bottomRight(), source.topRight()};
    for (auto& corner : corners) {
        // Behind the eye there is nothing to see.
        if (transform.m13() * corner.x() + transform.m23() * corner.y() + transform.m33() <= 0) return;
        corner = transform.map(corner);
    }
    double turn = cross(corners[1] - corners[0], corners[2] - corners[1]) < 0 ? 1 : -1;
    for (int i = 0; i < 4; ++i) {
        QPointF side = corners[(i + 1) % 4] - corners[i];
        double width = std::abs(side.x()) + std::abs(side.y());
        if (width < 1e-9) return;
        // Distance from the line, in the width of a pixel as seen from there; pixels are asked at their middles.
        double a = side.y() * turn / width, b = -side.x() * turn / width;
        lines_[i] = {a, b, 0.5 + (0.5 - corners[i].x()) * a + (0.5 - corners[i].y()) * b};
    }
    isEmpty_ = false;

    back *= QTransform::fromTranslate(-picture_.origin.x(), -picture_.origin.y());
    double rows[9] = {back.m11(), back.m21(), back.m31(), back.m12(), back.m22(),
                      back.m32(), back.m13(), back.m23(), back.m33()};
    std::copy(std::begin(rows), std::end(rows), toSource_);

    // Never beyond the outermost pixels, so that nothing from outside of the source shines in.
    QRectF inside = source.translated(-picture_.origin);
    auto limit = [&](double first, double last, int count, float& smallest, float& largest) {
        double from = std::clamp(std::floor(first + 1e-3), 0., count - 1.);
        double to = std::clamp(std::ceil(last - 1e-3) - 1, from, count - 1.);
        smallest = float(from);
        largest = float(smooth ? to : to + 0.99);
    };
    limit(inside.left(), inside.right(), picture_.buffer->width(), smallestX_, largestX_);
    limit(inside.top(), inside.bottom(), picture_.buffer->height(), smallestY_, largestY_);
}

void Sampler::reduceWithin(const QRect& area) {
    if (isEmpty_ || area.isEmpty()) return;
    reducer_.emplace(picture_.buffer, Reducer::Axis{toSource_[0], toSource_[2], int(smallestX_), int(largestX_)},
                     Reducer::Axis{toSource_[4], toSource_[5], int(smallestY_), int(largestY_)}, area);
}

Sampler::Span Sampler::span(int y, const QRect& area) const {
    constexpr double whole = 1 - 1e-5;
    double first = area.left(), last = area.right(), firstInner = first, lastInner = last;
    for (auto& line : lines_) {
        double start = line.b * y + line.c; // the share at x = 0
        if (std::abs(line.a) < 1e-12) {
            if (start <= 0) return {0, -1, 0, -1};
            if (start < whole) lastInner = firstInner - 1;
        } else if (line.a > 0) {
            first = std::max(first, std::floor(-start / line.a));
            firstInner = std::max(firstInner, std::ceil((whole - start) / line.a));
        } else {
            last = std::min(last, std::ceil(-start / line.a));
            lastInner = std::min(lastInner, std::floor((whole - start) / line.a));
        }
    }
    if (first > last) return {0, -1, 0, -1};
    if (firstInner > lastInner) return {int(first), int(last), int(last) + 1, int(last)};
    return {int(first), int(last), int(firstInner), int(lastInner)};
}

float Sampler::coverage(int x, int y) const {
    double share[4];
    for (int i = 0; i < 4; ++i) share[i] = std::clamp(lines_[i].a * x + lines_[i].b * y + lines_[i].c, 0., 1.);
    return float(std::max(0., share[0] + share[2] - 1) * std::max(0., share[1] + share[3] - 1));
}

// Half a pixel off, because four pixels are mixed by their distance from the place.
void Sampler::findPlaces(int x, int y, int count, int stride, Scratch& scratch) const {
    double atX = x + 0.5, atY = y + 0.5, middle = smooth_ ? 0.5 : 0;
    auto row = [&](int i) { return toSource_[i] * atX + toSource_[i + 1] * atY + toSource_[i + 2]; };
    double w = row(6);
    auto& buffer = *picture_.buffer;
    Ray ray{float(row(0) - middle * w),
            float(row(3) - middle * w),
            float(w),
            float(toSource_[0] - middle * toSource_[6]),
            float(toSource_[3] - middle * toSource_[6]),
            float(toSource_[6]),
            smallestX_,
            smallestY_,
            largestX_,
            largestY_,
            (buffer.width() - 1) * 256 - 1,
            (buffer.height() - 1) * 256 - 1,
            smooth_ ? ~0 : ~255,
            stride};
    if (isAffine_)
        placeAffine(ray, scratch.places, count);
    else
        placePerspective(ray, scratch.places, count);
}

void Sampler::fetch(int x, int y, int count, Scratch& scratch) const {
    if (reducer_) return reducer_->fetch(x, y, count, scratch.pixels);
    int stride = picture_.buffer->bytesPerRow() / 4;
    findPlaces(x, y, count, stride, scratch);
    auto& corners = scratch.corners;
    gather(pixelRow(*picture_.buffer, 0), stride, scratch.places, corners, count);
    interpolate(bytes(corners.topLeft), bytes(corners.topRight), bytes(corners.bottomLeft), bytes(corners.bottomRight),
                bytes(scratch.places.fractionX), bytes(scratch.places.fractionY),
                reinterpret_cast<uint8_t*>(scratch.pixels), count * 4);
    if (picture_.buffer->format() == PixelFormat::BGRX) copyOpaque(scratch.pixels, scratch.pixels, count);
}

void Sampler::softenEdges(int x, int y, int count, const Span& span, Scratch& scratch) const {
    for (int i = 0; i < count; ++i) {
        if (x + i >= span.firstInner && x + i <= span.lastInner) i = std::min(count, span.lastInner + 1 - x);
        if (i < count) scaleRow(scratch.pixels + i, 1, int(std::lround(coverage(x + i, y) * 256)));
    }
}

void Sampler::draw(const PixelRows& rows, int weight, bool white) const {
    if (isEmpty_) return;
    bool isUpright = isAffine_ && toSource_[1] == 0 && toSource_[3] == 0;
    if (isUpright && !white && !reducer_) return drawUpright(rows, weight);
    Scratch scratch;
    for (int y = rows.area.top(); y <= rows.area.bottom(); ++y) {
        Span span = this->span(y, rows.area);
        for (int x = span.first; x <= span.last; x += chunk) {
            int count = std::min(chunk, span.last + 1 - x);
            if (white)
                std::fill_n(scratch.pixels, count, 0xffffffffu);
            else
                fetch(x, y, count, scratch);
            softenEdges(x, y, count, span, scratch);
            overRow(rows.at(x, y), scratch.pixels, count, weight);
        }
    }
}

// Column by column, so that places are found once for all rows.
void Sampler::drawUpright(const PixelRows& rows, int weight) const {
    thread_local std::vector<uint32_t> mixed;
    Scratch scratch;
    auto& [places, corners, pixels] = scratch;
    auto& buffer = *picture_.buffer;
    for (int left = rows.area.left(); left <= rows.area.right(); left += chunk) {
        QRect column = rows.area & QRect(left, rows.area.top(), chunk, rows.area.height());
        findPlaces(left, 0, column.width(), 0, scratch);
        auto [first, last] = std::minmax({places.offset[0], places.offset[column.width() - 1]});
        int width = last + 2 - first;
        mixed.resize(std::max(mixed.size(), size_t(width)));
        for (int i = 0; i < column.width(); ++i) places.offset[i] -= first;
        for (int y = column.top(); y <= column.bottom(); ++y) {
            Span span = this->span(y, column);
            if (span.first > span.last) continue;
            double at = toSource_[4] * (y + 0.5) + toSource_[5] - (smooth_ ? 0.5 : 0);
            int fixed = int(std::clamp(float(at), smallestY_, largestY_) * 256) & (smooth_ ? ~0 : ~255);
            fixed = std::min(fixed, (buffer.height() - 1) * 256 - 1);
            mixRows(bytes(pixelRow(buffer, fixed >> 8) + first), bytes(pixelRow(buffer, (fixed >> 8) + 1) + first),
                    uint16_t(fixed & 255), reinterpret_cast<uint8_t*>(mixed.data()), width * 4);
            gatherPairs(mixed.data(), places, corners, column.width());
            mixPairs(bytes(corners.topLeft), bytes(corners.topRight), bytes(places.fractionX),
                     reinterpret_cast<uint8_t*>(pixels), column.width() * 4);
            if (buffer.format() == PixelFormat::BGRX) copyOpaque(pixels, pixels, column.width());
            softenEdges(left, y, column.width(), span, scratch);
            overRow(rows.at(left, y), pixels, column.width(), weight);
        }
    }
}

namespace {

// `pairs` output pixels, each the average of two or four.
VELA_VECTORIZED void halveRow(const uint8_t* __restrict upper, const uint8_t* __restrict lower, uint8_t* __restrict to,
                              int pairs) {
    for (int i = 0; i < pairs; ++i) {
        for (int c = 0; c < 4; ++c) {
            to[4 * i + c] =
                uint8_t((upper[8 * i + c] + upper[8 * i + 4 + c] + lower[8 * i + c] + lower[8 * i + 4 + c] + 2) >> 2);
        }
    }
}

VELA_VECTORIZED void averageRows(const uint8_t* __restrict upper, const uint8_t* __restrict lower,
                                 uint8_t* __restrict to, int count) {
    for (int i = 0; i < count; ++i) to[i] = uint8_t((upper[i] + lower[i] + 1) >> 1);
}

std::shared_ptr<PixelBuffer> halved(const PixelBuffer& from, bool horizontally, bool vertically) {
    int width = from.width(), height = from.height();
    auto to = PixelBuffer::create({horizontally ? (width + 1) / 2 : width, vertically ? (height + 1) / 2 : height},
                                  from.format());
    if (!to) return nullptr;
    to->attachments = from.attachments;
    forRows(*to, [&](int y, uint32_t* pixels) {
        auto* row = reinterpret_cast<uint8_t*>(pixels);
        const uint8_t* upper = from.row(vertically ? 2 * y : y);
        const uint8_t* lower = from.row(vertically ? std::min(2 * y + 1, height - 1) : y);
        if (!horizontally) return averageRows(upper, lower, row, width * 4);
        halveRow(upper, lower, row, width / 2);
        if (width & 1) averageRows(upper + (width - 1) * 4, lower + (width - 1) * 4, row + (width / 2) * 4, 4);
    });
    return to;
}

} // namespace

PixelBufferRef reduced(const PixelBufferRef& picture, int horizontally, int vertically) {
    if (!picture || (horizontally <= 0 && vertically <= 0)) return picture;
    // Numbers below those of the pixel formats, under which a buffer keeps its conversions.
    constexpr int onlyWidth = 32;
    if (picture->format() == PixelFormat::NV12 || picture->format() == PixelFormat::UYVY) {
        const auto half = picture->derived(onlyWidth + 1, [&] { return halfSizedPixels(*picture); });
        if (half) return reduced(half, horizontally - 1, vertically - 1);
        return reduced(PixelBuffer::bgra(picture), horizontally, vertically); // too narrow
    }
    auto larger = reduced(picture, std::max(0, horizontally - 1), std::max(0, vertically - 1));
    if (!larger) return nullptr;
    return picture->derived(horizontally * onlyWidth + vertically,
                            [&] { return halved(*larger, horizontally > 0, vertically > 0); });
}

} // namespace vela
