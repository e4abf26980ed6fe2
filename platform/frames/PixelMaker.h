#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// Among the other attachments of a video picture (NV12), a better way to its other forms than from its bytes, which
// have fewer colours: what was drawn over it is there already. `convertPixels` takes it.
struct PixelMaker {
    std::function<void(PixelBuffer& to)> write; // `to` has the size; several threads may call it at once
};
inline const QString PixelMakerAttachment = QStringLiteral("pixelMaker");

inline bool hasPixelMaker(const PixelBuffer& picture) {
    return picture.attachments.others.contains(PixelMakerAttachment);
}

} // namespace vela
