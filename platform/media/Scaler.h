#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/media/Libav.h"

#include <optional>
#include <vector>

namespace vela {

// FFmpeg's number for the format.
int libavPixelFormat(PixelFormat format);

// Converts and scales pictures, in bands that all processors share. Made anew only when the kind of picture changes.
// Use it from one thread at a time.
class Scaler {
public:
    struct Side {
        QSize size;
        int format = 0;
        int matrix = 0; // SWS_CS_…
        bool isFullRange = false;
        bool operator==(const Side&) const = default;
    };

    // False without memory, or when there is no way from one to the other.
    bool scale(const AVFrame& from, const Side& fromSide, uint8_t* const* planes, const int* strides,
               const Side& toSide);

private:
    bool prepare(const Side& from, const Side& to);

    // Some rows of the result, with a scaler of their own.
    struct Band {
        LibavPtr<SwsContext> context;
        LibavPtr<AVFrame> target;
        int begin = 0, height = 0;
        bool scale(const AVFrame& from, uint8_t* const* planes, const int* strides, const Side& to) const;
    };
    std::optional<std::pair<Side, Side>> sides_;
    std::vector<Band> bands_;
};

} // namespace vela
