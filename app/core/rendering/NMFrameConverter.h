#pragma once

#include <QByteArray>
#include <QImage>
#include <QSizeF>

namespace vela {

class NMVideoFrame;

// Turns video frames into pictures of another size and into files, in sRGB. A size without width means the frame's own;
// any other one is a box into which the picture is made to fit, never enlarged. Safe from any thread.
class NMFrameConverter {
public:
    // Null when the frame has no picture.
    static QImage createImageFromFrame(const NMVideoFrame& frame, const QSizeF& size);
    // Over black, with a quality of 0 to 1. Empty when there is no picture or it cannot be written.
    static QByteArray convertFrameToJPEG(const NMVideoFrame& frame, const QSizeF& size, double quality);
    static QByteArray convertFrameToPNG(const NMVideoFrame& frame, const QSizeF& size);

    // The largest size of the image's proportions that fits the container, not rounded.
    static QSizeF aspectFitImageWithSize(const QSizeF& imageSize, const QSizeF& containerSize, bool scalingUp);
};

} // namespace vela
