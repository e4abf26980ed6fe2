#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/frames/PixelBuffer.h"

#include <memory>

namespace vela {

// One picture of the program as outputs get it: with the slot of the host clock that it belongs to, the slot before,
// and its place on the program's own timeline. Several frames may share a picture. Immutable.
class HYRenderedVideoFrame {
public:
    HYRenderedVideoFrame(PixelBufferRef pixelBuffer, uint64_t hostTime, uint64_t previousHostTime,
                         const MediaTime& presentationTimeStamp, const MediaTime& duration);
    // A single transparent pixel. Null without memory.
    static std::shared_ptr<const HYRenderedVideoFrame>
    clearVideoFrameWithHostTime(uint64_t hostTime, uint64_t previousHostTime, const MediaTime& presentationTimeStamp,
                                const MediaTime& duration); // only tests call it
    // Only tests call it.
    std::shared_ptr<const HYRenderedVideoFrame>
    cloneWithNewPresentationTimeStamp(const MediaTime& presentationTimeStamp, const MediaTime& duration) const;

    // The picture in its own size as a PNG file; empty when there is none.
    QByteArray pngData() const;

    // It may be a source's own, without alpha or as video: who reads its bytes asks `PixelBuffer::bgra`.
    const PixelBufferRef pixelBuffer;
    const uint64_t hostTime, previousHostTime;
    const MediaTime presentationTimeStamp; // starts at zero with the program
    const MediaTime duration;
};
using RenderedFrameRef = std::shared_ptr<const HYRenderedVideoFrame>;

} // namespace vela
