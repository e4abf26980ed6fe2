#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// Among the other attachments of a video picture (NV12), a better way to its other forms than from its bytes, which
// have fewer colours: what was drawn over it is there already. `PixelBuffer::bgra` and `convertPixels` take it.
struct PixelMaker {
    std::function<std::shared_ptr<PixelBuffer>()> pixels; // BGRA
    std::function<void(PixelBuffer& to)> write;           // in any other format; `to` has the size
};
inline const QString PixelMakerAttachment = QStringLiteral("pixelMaker");

inline bool hasPixelMaker(const PixelBuffer& picture) {
    return picture.attachments.others.contains(PixelMakerAttachment);
}

} // namespace vela
