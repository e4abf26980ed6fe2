#include "app/core/rendering/HYSharedTextureHelper.h"

#include "platform/graphics/SpareBuffer.h"

namespace vela {

namespace {
constexpr int leastBuffers = 2;
}

HYSharedTextureHelper::HYSharedTextureHelper() {
    setup({});
}
HYSharedTextureHelper::~HYSharedTextureHelper() = default;

void HYSharedTextureHelper::setup(QSize size, bool globalSurface) {
    if (!pool_ || pool_->size() != size || isGlobal_ != globalSurface) {
        pool_ = std::make_unique<PixelBufferPool>(size, PixelFormat::BGRA, leastBuffers, globalSurface);
        isGlobal_ = globalSurface;
        spareMark_ = makeSpareMark();
    }
    beginPicture();
}

QSize HYSharedTextureHelper::currentSize() const {
    return pool_->size();
}

Canvas& HYSharedTextureHelper::beginPicture() {
    auto target = pool_->take();
    if (target) target->attachments.others.insert(SpareBufferAttachment, spareMark_);
    canvas_ = std::make_unique<Canvas>(std::move(target));
    return *canvas_;
}

Image HYSharedTextureHelper::pictureSoFar() {
    return canvas_->picture();
}

PixelBufferRef HYSharedTextureHelper::finishPicture() {
    PixelBufferRef picture = canvas_->finish();
    beginPicture();
    flushCache();
    return picture;
}

void HYSharedTextureHelper::flushCache() {
    pool_->flush();
}

} // namespace vela
