#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// Writes the picture into a buffer of the same size and any format, and marks it with what then holds. Video formats
// use the matrix that the target names, or else the usual one for its size; they show transparent parts over black.
// False, and nothing is written, when the sizes differ.
bool convertPixels(const PixelBuffer& from, PixelBuffer& to);

// The picture in that format: the same buffer when it is so already. Null without memory.
PixelBufferRef convertedPixels(const PixelBufferRef& buffer, PixelFormat format);

// Makes a row of BGRX into BGRA. It may stay where it is.
void copyOpaque(const uint32_t* from, uint32_t* to, int width);

} // namespace vela
