#pragma once

#include "platform/media/Scaler.h"

#include <array>

namespace vela {

// Turns pictures with a high dynamic range into what an ordinary screen shows: what is as bright as paper or darker
// stays as it was recorded, and the lights above, up to 1000 nits, share the last shades. Use it from one thread at a
// time.
class HdrToning {
public:
    // Whether the picture is such a one: HLG, as phones record it, or PQ.
    static bool isFor(const AVFrame& frame);

    // Fills a BGRA buffer of any size. False without memory, or when nothing can be made of the picture.
    bool convert(const AVFrame& frame, PixelBuffer& into);

private:
    // Red, green and blue from the picture's numbers, as places in `light_`.
    struct Matrix {
        float luma, redOfV, greenOfU, greenOfV, blueOfU;
        float black; // of luma
    };
    struct Kind {
        int transfer = 0, primaries = 0;
        bool operator==(const Kind&) const = default;
    };
    void prepare(const Kind& kind);
    static Matrix matrixOf(const AVFrame& frame);
    void convertRows(const AVFrame& planar, const Matrix& matrix, PixelBuffer& into, int begin, int end) const;

    std::optional<Kind> kind_;
    std::array<float, 4096> light_; // of a value between none and all; 1 is the white of paper
    float gamut_[3][3];             // from the picture's red, green and blue to the screen's
    Scaler scaler_;                 // for pictures in another form or size
    LibavPtr<AVFrame> scaled_;
};

} // namespace vela
