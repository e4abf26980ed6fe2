#include "platform/frames/PictureRotation.h"

#include "platform/threads/ParallelFor.h"

#include <QTransform>
#include <algorithm>
#include <cmath>

namespace vela {

// By where the columns go: a picture may be mirrored as well, as phones do with films of their front camera, and keeps
// its upper edge above then.
VideoOrientation videoOrientation(const QTransform& transform) {
    switch (int(std::lround(std::atan2(transform.m12(), transform.m22()) * 180 / M_PI))) {
    case 90:
        return VideoOrientation::QuarterClockwise;
    case -90:
        return VideoOrientation::QuarterCounterclockwise;
    case 0:
        return VideoOrientation::Upright;
    case 180:
    case -180: // of two turns to the left
        return VideoOrientation::Half;
    default:
        return VideoOrientation::Unknown;
    }
}

PixelBufferRef rotatePixelBuffer(const PixelBufferRef& picture, VideoOrientation orientation) {
    if (!picture || picture->planeCount() != 1 || orientation == VideoOrientation::Unknown) return nullptr;
    const PixelFormat format = picture->format();
    if (format != PixelFormat::BGRA && format != PixelFormat::RGBA && format != PixelFormat::ARGB) return nullptr;
    if (orientation == VideoOrientation::Upright) return picture;

    const int width = picture->width(), height = picture->height();
    const bool isHalf = orientation == VideoOrientation::Half;
    auto turned = PixelBuffer::create(isHalf ? QSize(width, height) : QSize(height, width), format);
    if (!turned) return nullptr;
    const bool isClockwise = orientation == VideoOrientation::QuarterClockwise;
    // In tiles, so that the column of one picture and the row of the other both stay in the cache.
    constexpr int tile = 32;
    parallelFor((height + tile - 1) / tile, [&](int band) {
        const int top = band * tile;
        for (int left = 0; left < width; left += tile)
            for (int y = top; y < std::min(top + tile, height); ++y) {
                const auto* from = reinterpret_cast<const uint32_t*>(picture->row(y));
                for (int x = left; x < std::min(left + tile, width); ++x) {
                    const int column = isHalf ? width - 1 - x : isClockwise ? height - 1 - y : y;
                    const int row = isHalf ? height - 1 - y : isClockwise ? x : width - 1 - x;
                    reinterpret_cast<uint32_t*>(turned->row(row))[column] = from[x];
                }
            }
    });
    turned->attachments = picture->attachments;
    if (!isHalf) {
        turned->attachments.pixelAspect.transpose();
        turned->attachments.cleanAperture = {};
    }
    return turned;
}

} // namespace vela
