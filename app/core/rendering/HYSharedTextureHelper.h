#pragma once

#include "platform/graphics/Canvas.h"

#include <memory>

namespace vela {

// Where an engine draws its pictures. Each gets a buffer of its own from a pool, which anyone can keep while the next
// is drawn; one that is nothing but another picture is that picture, in its own memory. Used by one thread at a time.
//
//     Canvas& canvas = helper.beginPicture();
//     … compositions draw, and may be given pictureSoFar() …
//     PixelBufferRef frame = helper.finishPicture();
class HYSharedTextureHelper {
public:
    HYSharedTextureHelper();
    ~HYSharedTextureHelper();

    // For pictures of that size from now on. `globalSurface`: in memory that other processes can map. What is being
    // drawn is dropped; setting up the same again changes nothing else.
    void setup(QSize size, bool globalSurface = false);
    QSize currentSize() const;

    // A transparent picture to draw on. What was begun before and not finished is dropped.
    Canvas& beginPicture();
    Canvas& canvas() { return *canvas_; }
    // What has been drawn of this picture. Drawing may go on and does not change it.
    Image pictureSoFar();
    // Null when the size is empty or there is no memory: a missing frame.
    PixelBufferRef finishPicture();

    // Gives back the memory of pictures that nobody holds any more. `finishPicture` does so, too.
    void flushCache();

private:
    std::unique_ptr<PixelBufferPool> pool_;
    std::unique_ptr<Canvas> canvas_;
    QVariant spareMark_; // keeps what was drawn last, in this size
    bool isGlobal_ = false;
};

} // namespace vela
