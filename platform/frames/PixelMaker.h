#pragma once

#include "platform/frames/PixelBuffer.h"

namespace vela {

// Among the other attachments of a video picture (NV12), a better way to its BGRA than from its bytes, which have fewer
// colours: what was drawn over it is there already. `PixelBuffer::bgra` takes it.
using PixelMaker = std::function<std::shared_ptr<PixelBuffer>()>;
inline const QString PixelMakerAttachment = QStringLiteral("pixelMaker");

inline bool hasPixelMaker(const PixelBuffer& picture) {
    return picture.attachments.others.contains(PixelMakerAttachment);
}

} // namespace vela
