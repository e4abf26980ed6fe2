#include "app/core/rendering/HYAsyncImageBufferUploader.h"

#include "app/base/uikit/concurrency/PrivateQueues.h"

namespace vela {

HYAsyncImageBufferUploader::HYAsyncImageBufferUploader(const Object* owner)
    : slots_(hy_dispatch_queue_create(owner, QStringLiteral("uploadQueue"))) {}

bool HYAsyncImageBufferUploader::isReadyToDraw(const PixelBuffer& buffer) {
    return buffer.format() == PixelFormat::BGRX || buffer.format() == PixelFormat::NV12 ||
           buffer.format() == PixelFormat::UYVY ||
           (buffer.format() == PixelFormat::BGRA && !buffer.attachments.straightAlpha);
}

bool HYAsyncImageBufferUploader::uploadImageBuffer(const PixelBufferRef& buffer,
                                                   std::function<void(const PixelBufferRef&)> completionHandler) {
    if (!buffer) return false;
    if (isReadyToDraw(*buffer)) {
        completionHandler(buffer);
        return true;
    }
    return slots_.offer([buffer, handler = std::move(completionHandler)] {
        const PixelBufferRef converted = PixelBuffer::bgra(buffer);
        handler(converted ? converted : buffer);
    });
}

} // namespace vela
