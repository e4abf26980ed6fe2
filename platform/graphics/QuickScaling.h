#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// The picture at that size, for monitors: much cheaper than `Image::pixels` where it becomes less than half as large,
// and a little softer. Itself when it has the size; null when the size is empty or there is no memory.
PixelBufferRef quicklyScaled(const PixelBufferRef& picture, QSize size);

} // namespace vela
