#pragma once

#include "app/core/rendering/NMFrameConverter.h"

namespace vela {

// How a client wants its pictures.
struct PictureFormat {
    bool requestPNG = false;
    QSizeF desiredSize{0, 0}; // the box to fit; without a width the frame's own size

    QByteArray type() const { return requestPNG ? "image/png" : "image/jpeg"; }
    // Empty when the frame has no picture.
    QByteArray encode(const NMVideoFrame& frame) const {
        return requestPNG ? NMFrameConverter::convertFrameToPNG(frame, desiredSize)
                          : NMFrameConverter::convertFrameToJPEG(frame, desiredSize, 0.666);
    }
};

} // namespace vela
