#pragma once

#include "platform/frames/PixelBuffer.h"

#include <array>
#include <span>

namespace vela {

// A slice of a ProRes picture: up to eight macroblocks of 16 × 16 pixels side by side, coded by themselves.
class ProResSlice {
public:
    struct Form {
        std::array<uint8_t, 64> matrix; // how coarse each frequency may be, row by row
        bool isFull = false;            // colours for every pixel, and alpha; else for every other one
        bool isSmall = false;           // the colours of small pictures
    };
    static constexpr int largestQuantizer = 128;

    explicit ProResSlice(const Form& form) : form_(form) {}

    // Takes the pixels from BGRA. `macroblocks` is 1, 2, 4 or 8; what lies outside repeats the edge.
    void load(const PixelBuffer& picture, int x, int y, int macroblocks);
    // The coded slice, until the next call.
    std::span<const uint8_t> encode(int quantizer);

private:
    static constexpr int width = 128, height = 16;
    struct Plane {
        alignas(64) float samples[height * width]; // around 0, in units of 10 bits
        alignas(64) float frequencies[height * width];
        int blocks = 0;
    };
    void loadRow(const uint32_t* pixels, int count, int row);
    void transform(Plane& plane, bool isLuma);

    const Form& form_;
    int macroblocks_ = 0;
    Plane luma_, blue_, red_;
    std::array<uint8_t, height * width> alpha_;
    std::array<uint8_t, 65536> bytes_;
};

} // namespace vela
