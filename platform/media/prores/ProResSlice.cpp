#include "platform/media/prores/ProResSlice.h"

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <utility>

namespace vela {

namespace {

using Eight = float __attribute__((vector_size(32), aligned(4), may_alias));

// The frequencies of a block in the order in which they are written.
constexpr uint8_t scan[64] = {0,  1,  8,  9,  2,  3,  10, 11, 16, 17, 24, 25, 18, 19, 26, 27, 4,  5,  12, 20, 13, 6,
                              7,  14, 21, 28, 29, 22, 15, 23, 30, 31, 32, 33, 40, 48, 41, 34, 35, 42, 49, 56, 57, 50,
                              43, 36, 37, 44, 51, 58, 59, 52, 45, 38, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// Numbers are written in one of some codes, chosen by the number before.
struct Bits {
    uint32_t value;
    int count;
};
constexpr Bits bitsOf(uint8_t code, uint32_t number) {
    const int prefix = (code & 3) + 1, rice = code >> 5, exponential = code >> 2 & 7;
    const uint32_t limit = uint32_t(prefix) << rice;
    if (number < limit) return {1u << rice | (number & ((1u << rice) - 1)), int(number >> rice) + 1 + rice};
    number += (1u << exponential) - limit;
    const int size = std::bit_width(number);
    return {number, 2 * size - 1 - exponential + prefix};
}

struct Code {
    uint8_t code;
    Bits common[64];
    constexpr explicit Code(uint8_t which) : code(which), common() {
        for (uint32_t i = 0; i < 64; ++i) common[i] = bitsOf(which, i);
    }
    Bits operator()(uint32_t number) const { return number < 64 ? common[number] : bitsOf(code, number); }
};
constexpr Code code04(0x04), code05(0x05), code06(0x06), code0A(0x0a), code28(0x28), code29(0x29), code4C(0x4c),
    code4D(0x4d), code70(0x70), codeB8(0xb8);
constexpr const Code* averageCodes[] = {&code04, &code28, &code28, &code4D, &code4D, &code70, &code70};
constexpr const Code* runCodes[] = {&code06, &code06, &code05, &code05, &code04, &code29, &code29, &code29,
                                    &code29, &code28, &code28, &code28, &code28, &code28, &code28, &code4C};
constexpr const Code* levelCodes[] = {&code04, &code0A, &code05, &code06, &code04,
                                      &code28, &code28, &code28, &code28, &code4C};

class BitWriter {
public:
    explicit BitWriter(uint8_t* to) : begin_(to), to_(to) {}
    void put(Bits bits) {
        bits_ = bits_ << bits.count | bits.value;
        count_ += bits.count;
        if (count_ < 32) return;
        count_ -= 32;
        const uint32_t word = __builtin_bswap32(uint32_t(bits_ >> count_));
        std::memcpy(to_, &word, 4);
        to_ += 4;
    }
    int finish() {
        for (; count_ > 0; count_ -= 8) *to_++ = uint8_t(count_ >= 8 ? bits_ >> (count_ - 8) : bits_ << (8 - count_));
        return int(to_ - begin_);
    }

private:
    uint8_t *const begin_, *to_;
    uint64_t bits_ = 0;
    int count_ = 0;
};

uint32_t withSignLast(int number) {
    return uint32_t(number) << 1 ^ uint32_t(number >> 31);
}

// The first frequency of each block is its average, written as the difference from the last.
void putAverages(BitWriter& writer, const int16_t* averages, int blocks) {
    writer.put(codeB8(withSignLast(averages[0])));
    uint32_t last = 5;
    int sign = 0;
    for (int i = 1; i < blocks; ++i) {
        const int difference = averages[i] - averages[i - 1];
        const uint32_t number = withSignLast((difference ^ sign) - sign);
        writer.put((*averageCodes[std::min(last, 6u)])(number));
        last = number;
        sign = difference >> 31;
    }
}

// All others: how many zeros come before one that is none, then its level and sign.
void putLevels(BitWriter& writer, const int16_t* levels, int count) {
    uint16_t places[2048]; // of what is no zero, found without branches that the processor cannot foresee
    int found = 0;
    for (int i = 0; i < count; ++i) places[found] = uint16_t(i), found += levels[i] != 0;
    const Code *runCode = runCodes[4], *levelCode = levelCodes[2];
    for (int i = 0, next = 0; i < found; ++i) {
        const int value = levels[places[i]];
        const uint32_t run = uint32_t(places[i] - next), level = uint32_t(std::abs(value));
        next = places[i] + 1;
        writer.put((*runCode)(run));
        const Bits bits = (*levelCode)(level - 1);
        writer.put({bits.value << 1 | uint32_t(value < 0), bits.count + 1});
        runCode = runCodes[std::min(run, 15u)], levelCode = levelCodes[std::min(level, 9u)];
    }
}

void putAlphaRun(BitWriter& writer, uint32_t run) {
    if (run == 0) return writer.put({1, 1});
    writer.put(run < 16 ? Bits{run, 5} : Bits{run, 16});
}

// In 16 bits.
int putAlpha(uint8_t* to, const uint8_t* alpha, int count) {
    BitWriter writer(to);
    int last = 0xffff;
    uint32_t run = 0;
    for (int i = 0; i < count; ++i) {
        const int value = alpha[i] * 257;
        if (i > 0 && value == last) {
            ++run;
            continue;
        }
        if (i > 0) putAlphaRun(writer, std::exchange(run, 0));
        // There is a short form for differences below 64, which steps of 257 never are.
        writer.put({1u << 16 | (uint32_t(value - last) & 0xffff), 17});
        last = value;
    }
    putAlphaRun(writer, run);
    return writer.finish();
}

// of[x][u] is what pixel x has of frequency u. Both directions together give four times the usual, the format's unit.
struct Cosines {
    alignas(32) float of[8][8];
    Cosines() {
        for (int x = 0; x < 8; ++x) {
            for (int u = 0; u < 8; ++u)
                of[x][u] = float(std::cos((2 * x + 1) * u * std::numbers::pi / 16) * (u == 0 ? std::sqrt(0.5) : 1));
        }
    }
};
const Cosines cosines;

VELA_VECTORIZED void transformBlock(const float* from, int stride, float* to, const Cosines& cosines) {
    auto eight = [](auto* at) -> auto& {
        return *reinterpret_cast<const Eight*>(at);
    };
    Eight sums[4], differences[4];
    for (int y = 0; y < 4; ++y) {
        sums[y] = eight(from + y * stride) + eight(from + (7 - y) * stride);
        differences[y] = eight(from + y * stride) - eight(from + (7 - y) * stride);
    }
    for (int v = 0; v < 8; ++v) {
        const Eight* half = v & 1 ? differences : sums;
        Eight column = {}, row = {};
        for (int y = 0; y < 4; ++y) column += half[y] * cosines.of[y][v];
        for (int x = 0; x < 8; ++x) row += column[x] * eight(cosines.of[x]);
        *reinterpret_cast<Eight*>(to + v * 8) = row;
    }
}

VELA_VECTORIZED void quantize(const float* from, const float* factors, int16_t* __restrict to, int count) {
    for (int i = 0; i < count; ++i) {
        const float level = from[i] * factors[i & 63];
        to[i] = int16_t(level + (level < 0 ? -0.42f : 0.42f));
    }
}

struct Matrix {
    float yR, yG, yB, bR, bG, bB, rR, rG, rB;
    explicit Matrix(bool isSmall) {
        const float kr = isSmall ? 0.299f : 0.2126f, kb = isSmall ? 0.114f : 0.0722f, kg = 1 - kr - kb;
        const float luma = 4 * 219 / 255.f, color = 4 * 224 / 255.f;
        yR = kr * luma, yG = kg * luma, yB = kb * luma;
        const float b = color / (2 * (1 - kb)), r = color / (2 * (1 - kr));
        bR = -kr * b, bG = -kg * b, bB = (1 - kb) * b;
        rR = (1 - kr) * r, rG = -kg * r, rB = -kb * r;
    }
};

VELA_VECTORIZED void convertRow(const Matrix m, const uint32_t* from, float* __restrict luma, float* __restrict blue,
                                float* __restrict red, int count) {
    for (int i = 0; i < count; ++i) {
        const float r = float(int(from[i] >> 16 & 0xff)), g = float(int(from[i] >> 8 & 0xff)),
                    b = float(int(from[i] & 0xff));
        luma[i] = m.yR * r + m.yG * g + m.yB * b + (64 - 512);
        blue[i] = m.bR * r + m.bG * g + m.bB * b;
        red[i] = m.rR * r + m.rG * g + m.rB * b;
    }
}

// Each colour sample lies on an even pixel and takes in its neighbours; `from` begins one pixel before the first.
VELA_VECTORIZED void halveRow(const float* from, float* __restrict to, int count) {
    for (int i = 0; i < count; ++i) to[i] = from[2 * i] * 0.25f + from[2 * i + 1] * 0.5f + from[2 * i + 2] * 0.25f;
}

uint32_t withoutAlpha(uint32_t pixel) {
    const uint32_t alpha = pixel >> 24;
    if (alpha == 0 || alpha == 255) return pixel;
    auto part = [&](int shift) { return std::min(255u, ((pixel >> shift & 0xff) * 255 + alpha / 2) / alpha) << shift; };
    return alpha << 24 | part(16) | part(8) | part(0);
}

} // namespace

void ProResSlice::load(const PixelBuffer& picture, int x, int y, int macroblocks) {
    macroblocks_ = macroblocks;
    const bool isPremultiplied = form_.isFull && !picture.attachments.opaque && !picture.attachments.straightAlpha;
    for (int row = 0; row < height; ++row) {
        // A pixel more is read at the left, where there is one.
        uint32_t pixels[width + 1];
        const auto* from = reinterpret_cast<const uint32_t*>(picture.row(std::min(y + row, picture.height() - 1))) + x;
        const int count = macroblocks * 16, available = std::min(count, picture.width() - x);
        std::memcpy(pixels + 1, from, size_t(available) * 4);
        std::fill(pixels + 1 + available, pixels + 1 + count, from[available - 1]);
        pixels[0] = x > 0 ? from[-1] : from[0];
        if (isPremultiplied) std::transform(pixels, pixels + 1 + count, pixels, withoutAlpha);
        loadRow(pixels, count, row);
    }
    luma_.blocks = macroblocks * 4;
    blue_.blocks = red_.blocks = macroblocks * (form_.isFull ? 4 : 2);
    transform(luma_, true);
    transform(blue_, false);
    transform(red_, false);
}

void ProResSlice::loadRow(const uint32_t* pixels, int count, int row) {
    static const Matrix large(false), small(true);
    alignas(64) float luma[width + 8], blue[width + 8], red[width + 8];
    convertRow(form_.isSmall ? small : large, pixels, luma, blue, red, count + 1);
    std::memcpy(luma_.samples + row * width, luma + 1, size_t(count) * sizeof(float));
    if (form_.isFull) {
        std::memcpy(blue_.samples + row * width, blue + 1, size_t(count) * sizeof(float));
        std::memcpy(red_.samples + row * width, red + 1, size_t(count) * sizeof(float));
        for (int i = 0; i < count; ++i) alpha_[size_t(row * count + i)] = uint8_t(pixels[i + 1] >> 24);
    } else {
        halveRow(blue, blue_.samples + row * width, count / 2);
        halveRow(red, red_.samples + row * width, count / 2);
    }
}

// The blocks of a macroblock go by rows in luma, by columns in the colours.
void ProResSlice::transform(Plane& plane, bool isLuma) {
    const int perMacroblock = plane.blocks / macroblocks_;
    for (int block = 0; block < plane.blocks; ++block) {
        const int number = block % perMacroblock, first = isLuma ? number & 1 : number >> 1;
        const int second = isLuma ? number >> 1 : number & 1;
        const int x = (block / perMacroblock * perMacroblock / 2 + first) * 8;
        transformBlock(plane.samples + second * 8 * width + x, width, plane.frequencies + block * 64, cosines);
    }
}

std::span<const uint8_t> ProResSlice::encode(int quantizer) {
    alignas(64) float factors[64];
    for (size_t i = 0; i < 64; ++i) factors[i] = 1.f / float(form_.matrix[i] * quantizer);
    const int head = form_.isFull ? 8 : 6;
    bytes_[0] = uint8_t(head << 3), bytes_[1] = uint8_t(quantizer);
    uint8_t* length = bytes_.data() + 2; // of each plane but the last
    uint8_t* end = bytes_.data() + head;
    for (const Plane* plane : {&luma_, &blue_, &red_}) {
        alignas(64) int16_t levels[height * width], ordered[height * width];
        const int blocks = plane->blocks;
        quantize(plane->frequencies, factors, levels, blocks * 64);
        for (int block = 0; block < blocks; ++block) {
            for (int i = 0; i < 64; ++i) ordered[i * blocks + block] = levels[block * 64 + scan[i]];
        }
        BitWriter writer(end);
        putAverages(writer, ordered, blocks);
        putLevels(writer, ordered + blocks, blocks * 63);
        const int size = writer.finish();
        end += size;
        if (length + 2 > bytes_.data() + head) continue;
        *length++ = uint8_t(size >> 8), *length++ = uint8_t(size);
    }
    if (form_.isFull) end += putAlpha(end, alpha_.data(), macroblocks_ * 256);
    return {bytes_.data(), end};
}

} // namespace vela
