#include "app/core/rendering/NMVideoFrame.h"

#include <cmath>

namespace vela {

MediaTime NMVideoFrame::presentationTimestamp() const {
    std::lock_guard lock(mutex_);
    return presentationTimestamp_;
}

void NMVideoFrame::setPresentationTimestamp(const MediaTime& time) {
    std::lock_guard lock(mutex_);
    presentationTimestamp_ = time;
}

MediaTime NMVideoFrame::duration() const {
    std::lock_guard lock(mutex_);
    return duration_;
}

void NMVideoFrame::setDuration(const MediaTime& duration) {
    std::lock_guard lock(mutex_);
    duration_ = duration;
}

NMCoreVideoFrame::NMCoreVideoFrame(PixelBufferRef imageBuffer)
    : imageBuffer_(std::move(imageBuffer)), image_(Image(imageBuffer_).fitted(QRectF({}, videoSize()))) {}

QSize NMCoreVideoFrame::videoSize() const {
    if (!imageBuffer_) return {0, 0};
    QSize aspect = imageBuffer_->attachments.pixelAspect;
    int width = imageBuffer_->width();
    if (aspect.width() > 0 && aspect.height() > 0) width = int(double(width) * aspect.width() / aspect.height());
    return {width, imageBuffer_->height()};
}

QSize NMCoreImageFrame::videoSize() const {
    if (!image_ || image_.isInfinite()) return {0, 0};
    return {int(image_.size().width()), int(image_.size().height())};
}

} // namespace vela
