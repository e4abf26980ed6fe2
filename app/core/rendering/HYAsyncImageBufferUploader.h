#pragma once

#include "app/core/rendering/FrameSlots.h"
#include "platform/frames/PixelBuffer.h"
#include "platform/object/Object.h"

namespace vela {

// Makes pictures ready to draw on a queue of its own, so that neither their producer nor the program has to convert
// them. The converted pixels stay with the picture, where everybody who draws it finds them. Video (NV12 or UYVY) is
// ready as it is: only where it is enlarged, turned or half transparent does the first who draws it convert it, for
// all.
class HYAsyncImageBufferUploader {
public:
    // The owner gives the queue its name.
    explicit HYAsyncImageBufferUploader(const Object* owner = nullptr);

    static bool isReadyToDraw(const PixelBuffer& buffer);
    // Returns at once; the handler gets the converted picture on the queue, or without memory the one that was given.
    // A picture that is ready as it is goes to the handler before this returns. False for null, and when both slots
    // were taken: then the picture that was waiting is dropped for this one, and its handler is never called.
    bool uploadImageBuffer(const PixelBufferRef& buffer, std::function<void(const PixelBufferRef&)> completionHandler);

private:
    FrameSlots slots_;
};

} // namespace vela
