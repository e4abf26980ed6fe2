#include "platform/graphics/Reducer.h"

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <list>

namespace vela {

namespace {

constexpr int fractionBits = 6; // of the channels between the passes, where they are less 128
constexpr int lanes = 16;       // four pixels, which are weighed at once

double cubic(double distance) {
    constexpr double a = -0.5;
    if (distance < 1) return ((a + 2) * distance - (a + 3)) * distance * distance + 1;
    return distance < 2 ? ((distance - 5) * distance + 8) * distance * a - 4 * a : 0;
}

// In the form that compilers know one instruction for.
inline int16_t weighed(int16_t value, int16_t weight) {
    return int16_t(((value * weight >> 14) + 1) >> 1);
}

// A channel less 128, in 256ths.
inline int16_t centred(uint8_t channel) {
    return int16_t((channel ^ 128) << 8);
}

VELA_VECTORIZED void addRows(const uint8_t* __restrict upper, int16_t upperWeight, const uint8_t* __restrict lower,
                             int16_t lowerWeight, int16_t* __restrict sums, int count) {
    for (int i = 0; i < count; ++i)
        sums[i] += weighed(centred(upper[i]), upperWeight) + weighed(centred(lower[i]), lowerWeight);
}

VELA_VECTORIZED void addFourRows(const uint8_t* __restrict first, const uint8_t* __restrict second,
                                 const uint8_t* __restrict third, const uint8_t* __restrict fourth,
                                 const int16_t* weights, int16_t* __restrict sums, int count) {
    const int16_t a = weights[0], b = weights[1], c = weights[2], d = weights[3];
    for (int i = 0; i < count; ++i)
        sums[i] += weighed(centred(first[i]), a) + weighed(centred(second[i]), b) + weighed(centred(third[i]), c) +
                   weighed(centred(fourth[i]), d);
}

// Four at a time, as long as there are so many: the sums are read and written for each time. `rowAt` answers the row
// for a weight's number.
template <typename RowAt>
void addAllRows(const RowAt& rowAt, const int16_t* weights, int length, int16_t* sums, int count) {
    int tap = 0;
    for (; tap + 4 <= length; tap += 4)
        addFourRows(rowAt(tap), rowAt(tap + 1), rowAt(tap + 2), rowAt(tap + 3), weights + tap, sums, count);
    for (; tap < length; tap += 2) addRows(rowAt(tap), weights[tap], rowAt(tap + 1), weights[tap + 1], sums, count);
}

// Whole pixels at a time, which compilers turn into a quarter of the work that single channels are.
VELA_VECTORIZED void joinPlanes(const int16_t* __restrict luma, const int16_t* __restrict colors,
                                int16_t* __restrict to, int pairs) {
    for (int i = 0; i < pairs; ++i) {
        uint32_t color;
        std::memcpy(&color, colors + 2 * i, sizeof color);
        for (int k = 0; k < 2; ++k) {
            const uint64_t pixel = uint64_t(color) << 16 | uint16_t(luma[2 * i + k]);
            std::memcpy(to + 8 * i + 4 * k, &pixel, sizeof pixel);
        }
    }
}

// Adds to each pixel's lanes four more of the pixels that it mixes.
VELA_VECTORIZED void addColumns(const int16_t* __restrict row, const int* __restrict first, int origin,
                                const int16_t* __restrict weights, int length, int16_t* __restrict sums, int count) {
    for (int i = 0; i < count; ++i, weights += length, sums += lanes) {
        const int16_t* values = row + 4 * (first[i] - origin);
#pragma GCC unroll 1
        for (int lane = 0; lane < lanes; ++lane) sums[lane] += weighed(values[lane], weights[lane]);
    }
}

// The same with sixteen, as the sums are read and written for each time.
VELA_VECTORIZED void addFourColumns(const int16_t* __restrict row, const int* __restrict first, int origin,
                                    const int16_t* __restrict weights, int length, int16_t* __restrict sums,
                                    int count) {
    for (int i = 0; i < count; ++i, weights += length, sums += lanes) {
        const int16_t* values = row + 4 * (first[i] - origin);
#pragma GCC unroll 1
        for (int a = 0; a < lanes; ++a) {
            const int b = a + lanes, c = b + lanes, d = c + lanes;
            sums[a] += weighed(values[a], weights[a]) + weighed(values[b], weights[b]) +
                       weighed(values[c], weights[c]) + weighed(values[d], weights[d]);
        }
    }
}

// The cubic overshoots at edges, and no colour may be more than its alpha.
VELA_VECTORIZED void finish(const int16_t* __restrict sums, int16_t* __restrict channels, uint32_t* __restrict to,
                            int count, uint32_t leastAlpha) {
    for (int i = 0; i < count; ++i)
#pragma GCC unroll 1
        for (int c = 0; c < 4; ++c) {
            const int16_t* own = sums + lanes * i + c;
            channels[4 * i + c] = int16_t(own[0] + own[4] + own[8] + own[12]);
        }
    auto* bytes = reinterpret_cast<uint8_t*>(to);
    for (int i = 0; i < 4 * count; ++i)
        bytes[i] =
            uint8_t(std::clamp<int16_t>(int16_t(channels[i] + (257 << (fractionBits - 1))) >> fractionBits, 0, 255));
    for (int i = 0; i < count; ++i) {
        const uint32_t pixel = to[i], alpha = pixel >> 24 | leastAlpha;
        to[i] = alpha << 24 | std::min(pixel >> 16 & 255, alpha) << 16 | std::min(pixel >> 8 & 255, alpha) << 8 |
                std::min(pixel & 255, alpha);
    }
}

} // namespace

// An axis that is not made smaller mixes its two nearest pixels.
Reducer::Taps::Taps(const Axis& axis, int from, int count, int copies, int whole) {
    const double width = std::abs(axis.step);
    const bool shrinks = width > 1;
    const double reach = shrinks ? 2 * width : 1;
    const int taps = int(std::ceil(2 * reach)), multiple = copies > 1 ? lanes : 2;
    length = (taps * copies + multiple - 1) / multiple * multiple;
    first.resize(size_t(count));
    weights.resize(size_t(count) * size_t(length));
    std::vector<double> exact(size_t(taps), 0);
    for (int i = 0; i < count; ++i) {
        const double middle =
            std::clamp(axis.step * (from + i + 0.5) + axis.start - 0.5, axis.smallest - 1., axis.largest + 1.);
        const int nearest = int(std::floor(middle - reach)) + 1;
        first[i] = std::clamp(nearest, axis.smallest, axis.largest);
        std::ranges::fill(exact, 0);
        double sum = 0;
        for (int at = nearest; at < nearest + taps; ++at) { // the outermost pixels stand for those beyond
            const double distance = std::abs(at - middle);
            const double weight = shrinks ? cubic(distance / width) : std::max(0., 1 - distance);
            exact[size_t(std::clamp(at, axis.smallest, axis.largest) - first[i])] += weight;
            sum += weight;
        }
        // What one weight can't hold, or loses by rounding, goes to the next.
        double owed = 0;
        for (int tap = 0; tap < taps; ++tap) {
            owed += exact[size_t(tap)] * whole / sum;
            const auto weight = int16_t(std::min(std::lround(owed), 32767L));
            owed -= weight;
            std::fill_n(&weights[size_t(i) * size_t(length) + size_t(tap * copies)], copies, weight);
        }
    }
}

std::shared_ptr<const Reducer::Taps> Reducer::taps(const Axis& axis, int from, int count, int copies, int whole) {
    constexpr size_t most = 32;
    struct Known {
        Axis axis;
        std::array<int, 4> numbers;
        std::shared_ptr<const Taps> taps;
    };
    thread_local std::list<Known> latest;
    const std::array numbers{from, count, copies, whole};
    const auto known =
        std::ranges::find_if(latest, [&](const Known& one) { return one.axis == axis && one.numbers == numbers; });
    if (known != latest.end())
        latest.splice(latest.begin(), latest, known);
    else
        latest.push_front({axis, numbers, std::make_shared<const Taps>(axis, from, count, copies, whole)});
    if (latest.size() > most) latest.pop_back();
    return latest.front().taps;
}

Reducer::Reducer(PixelBufferRef picture, const Axis& horizontal, const Axis& vertical, const QRect& area)
    : picture_(std::move(picture)),
      origin_(area.topLeft()),
      columns_(taps(horizontal, area.x(), area.width(), 4, 1 << 15)),
      rows_(taps(vertical, area.y(), area.height(), 1, 1 << (7 + fractionBits))) {
    if (picture_->format() == PixelFormat::NV12) colors_.emplace(*picture_);
}

// The rows are mixed first, where the pixels lie side by side in memory; then what is left of them.
void Reducer::fetch(int x, int y, int count, uint32_t* to) const {
    const size_t column = size_t(x - origin_.x()), row = size_t(y - origin_.y());
    const int* first = &columns_->first[column];
    const auto [least, right] = std::minmax(first[0], first[count - 1]);
    const int left = colors_ ? least & ~1 : least;
    const int wanted = 4 * (right - left) + columns_->length; // channels; those beyond the picture have no weight
    const int present = std::min(wanted, 4 * (picture_->width() - left));
    const int room = (wanted / lanes + 1) * lanes; // also for the neighbour of an odd last pixel

    thread_local std::vector<int16_t> memory;
    memory.resize(std::max(memory.size(), size_t(room + (lanes + 4) * count)));
    int16_t *mixed = memory.data(), *sums = mixed + room, *channels = sums + lanes * count;
    std::fill_n(sums, lanes * count, 0);
    const int16_t* rowWeights = &rows_->weights[row * size_t(rows_->length)];
    const auto pixels = [&](int tap) {
        return picture_->row(std::min(rows_->first[row] + tap, picture_->height() - 1)) + 4 * left;
    };
    if (colors_) {
        mixVideo(left, present / 4, row, mixed);
    } else {
        std::fill_n(mixed, present, 0);
        addAllRows(pixels, rowWeights, rows_->length, mixed, present);
    }

    const int16_t* weights = &columns_->weights[column * size_t(columns_->length)];
    int done = 0;
    for (; done + 4 * lanes <= columns_->length; done += 4 * lanes)
        addFourColumns(mixed + done, first, left, weights + done, columns_->length, sums, count);
    for (; done < columns_->length; done += lanes)
        addColumns(mixed + done, first, left, weights + done, columns_->length, sums, count);
    finish(sums, channels, to, count, picture_->format() == PixelFormat::BGRA ? 0 : 255);
    if (colors_) colors_->convert(to, count);
}

// Reads the two planes by themselves, which are less than half as much, and joins what comes of them to pixels of Y, U,
// V and nothing. `left` is even.
void Reducer::mixVideo(int left, int count, size_t row, int16_t* mixed) const {
    const int even = (count + 1) / 2 * 2;
    thread_local std::vector<int16_t> memory;
    memory.assign(size_t(2 * even), 0);
    int16_t *luma = memory.data(), *colors = luma + even;
    const int16_t* weights = &rows_->weights[row * size_t(rows_->length)];
    const auto rowAt = [&](int tap) { return std::min(rows_->first[row] + tap, picture_->height() - 1); };
    const auto lumaAt = [&](int tap) { return picture_->row(rowAt(tap)) + left; };
    const auto colorsAt = [&](int tap) {
        return picture_->plane(1).data + size_t(rowAt(tap) / 2) * size_t(picture_->plane(1).bytesPerRow) + left;
    };
    addAllRows(lumaAt, weights, rows_->length, luma, count);
    addAllRows(colorsAt, weights, rows_->length, colors, even);
    joinPlanes(luma, colors, mixed, even / 2);
}

} // namespace vela
