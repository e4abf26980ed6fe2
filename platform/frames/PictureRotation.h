#pragma once

#include "platform/frames/PixelBuffer.h"

class QTransform;

namespace vela {

// How a film's pictures must be turned to stand upright. The numbers are those that files and settings use.
enum class VideoOrientation { QuarterClockwise = 1, QuarterCounterclockwise = 2, Upright = 3, Half = 4, Unknown = 99 };

// Of a track's transform.
VideoOrientation videoOrientation(const QTransform& preferredTransform);

// The picture turned upright, with the attachments of the original. Null for an unknown orientation and for pictures
// whose pixels are not four bytes.
PixelBufferRef rotatePixelBuffer(const PixelBufferRef& picture, VideoOrientation orientation);

} // namespace vela
