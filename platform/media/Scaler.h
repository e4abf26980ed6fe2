#pragma once

#include "frames/PixelBuffer.h"
#include "media/Libav.h"

#include <optional>

namespace vela {

// FFmpeg's number for the format.
int libavPixelFormat(PixelFormat format);

// Converts and scales pictures on several threads. Made anew only when the kind of picture changes. Use it from one
// thread at a time.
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

    std::optional<std::pair<Side, Side>> sides_;
    LibavPtr<SwsContext> context_;
    LibavPtr<AVFrame> target_;
};

} // namespace vela
