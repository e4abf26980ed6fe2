#include "app/core/rendering/HYRenderedVideoFrame.h"

#include "app/core/rendering/NMFrameConverter.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "platform/threads/HostClock.h"

#include <cstring>

namespace vela {

HYRenderedVideoFrame::HYRenderedVideoFrame(PixelBufferRef pixelBuffer, uint64_t hostTime, uint64_t previousHostTime,
                                           const MediaTime& presentationTimeStamp, const MediaTime& duration)
    : pixelBuffer(std::move(pixelBuffer)),
      hostTime(hostTime),
      previousHostTime(previousHostTime),
      presentationTimeStamp(presentationTimeStamp),
      duration(duration) {}

RenderedFrameRef HYRenderedVideoFrame::clearVideoFrameWithHostTime(uint64_t hostTime, uint64_t previousHostTime,
                                                                   const MediaTime& presentationTimeStamp,
                                                                   const MediaTime& duration) {
    auto pixel = PixelBuffer::create({1, 1});
    if (!pixel) return nullptr;
    std::memset(pixel->bytes(), 0, 4);
    return std::make_shared<HYRenderedVideoFrame>(pixel, hostTime, previousHostTime, presentationTimeStamp, duration);
}

RenderedFrameRef HYRenderedVideoFrame::cloneWithNewPresentationTimeStamp(const MediaTime& newTimeStamp,
                                                                         const MediaTime& newDuration) const {
    return std::make_shared<HYRenderedVideoFrame>(pixelBuffer, hostTime, previousHostTime, newTimeStamp, newDuration);
}

QByteArray HYRenderedVideoFrame::pngData() const {
    return NMFrameConverter::convertFrameToPNG(NMCoreVideoFrame(pixelBuffer), {});
}

} // namespace vela
