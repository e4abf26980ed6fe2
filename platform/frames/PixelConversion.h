#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// Writes the picture into a buffer of the same size and any format, and marks it with what then holds. Video formats
// use the matrix that the target names, or else the usual one for its size; they show transparent parts over black.
// False, and nothing is written, when the sizes differ.
bool convertPixels(const PixelBuffer& from, PixelBuffer& to);

// The same for a part whose corners are even, unless they are the picture's: by the calling thread, and without marks.
void convertPart(const PixelBuffer& from, PixelBuffer& to, const QRect& part);
// Writes any part as premultiplied BGRA.
void readPixels(const PixelBuffer& from, const QRect& part, uint8_t* to, int bytesPerRow);
// A video picture (NV12 or UYVY) in half its size as BGRA, which loses none of its colours. Null without memory.
std::shared_ptr<PixelBuffer> halfSizedPixels(const PixelBuffer& video);
// What turns a picture's Y, U and V into red, green and blue.
struct VideoColors {
    explicit VideoColors(const PixelBuffer& video);
    // Makes BGRA of numbers that hold Y in their lowest byte, then U and V.
    void convert(uint32_t* pixels, int count) const;

    int offset, luma, redV, greenU, greenV, blueU;
};

// Whether a video picture has the matrix that one of its size has when it names none.
bool hasUsualMatrix(const PixelBuffer& video);

// The picture in that format: the same buffer when it is so already. Null without memory.
PixelBufferRef convertedPixels(const PixelBufferRef& buffer, PixelFormat format);

// Joins rows of both colours, as planar video has them, to one of NV12.
void interleaveColors(const uint8_t* u, const uint8_t* v, uint8_t* to, size_t pairs);
// Makes a row of BGRX into BGRA. It may stay where it is.
void copyOpaque(const uint32_t* from, uint32_t* to, int width);

} // namespace vela
