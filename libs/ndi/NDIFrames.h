#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/vendors/ndi/NDIRuntime.h"

// Between the runtime's frames and sample buffers.

namespace vela {

inline constexpr int32_t NDITimescale = 10'000'000;

// The first character is the lowest byte.
constexpr uint32_t ndiFourCC(const char (&text)[5]) {
    return __builtin_bswap32(fourCharCode(text));
}

// NDI's name for a format and back; none for what the other side has no format for.
std::optional<PixelFormat> CVPixelFormatGetFromNDIPixelFormat(uint32_t fourCC);
std::optional<uint32_t> CVPixelFormatGetNDIPixelFormat(PixelFormat format);

struct NDIFrameRate {
    // As a fraction: the value over the timescale of 600.
    static MediaTime timeRepresentationForFrameRate(double rate) { return MediaTime::fromSeconds(rate, 600); }
};

// Copies. Null for an unknown format, and when the numbers don't fit the data. The pool is replaced when it must be.
SampleBufferRef sampleBufferFromNDIFrame(const NDIVideoFrame& frame, std::optional<PixelBufferPool>& pool);
SampleBufferRef sampleBufferFromNDIFrame(const NDIAudioFrame& frame);

// Views of the buffer's memory, without a timecode yet. None for what can't be sent: sound must be planar floats.
std::optional<NDIVideoFrame> ndiVideoFrameOf(const SampleBuffer& buffer);
std::optional<NDIAudioFrame> ndiAudioFrameOf(const SampleBuffer& buffer);

} // namespace vela
