#include "app/kinds/camera/HYVirtualCamera.h"

#include "app/kinds/camera/HYVCamerasManager.h"
#include "platform/graphics/Canvas.h"

namespace vela {

HYVirtualCamera::HYVirtualCamera(const HYVirtualCameraBase& record, double frameDuration,
                                 std::function<void(bool)> onWatched)
    : record(record),
      pool_(record.size(), PixelFormat::BGRA, 2, true),
      timer_(
          frameDuration, [this](uint64_t) { push(); }, {}, "HYVirtualCamera") {
    HYVCamerasManager::shared().addVirtualCamera(record, [isWatched = isWatched_, onWatched](bool is) {
        if (isWatched->exchange(is) != is) onWatched(is);
    });
    timer_.startTimer();
}

HYVirtualCamera::~HYVirtualCamera() {
    HYVCamerasManager::shared().removeVirtualCamera(record.id);
    timer_.stopTimerSync();
}

// Two may wait: the program's frames come now a little before our ticks, now a little after.
void HYVirtualCamera::take(const FrameSupplier& supplier) {
    if (!*isWatched_) return;
    std::lock_guard lock(mutex_);
    waiting_.push_back(supplier);
    if (waiting_.size() > 2) waiting_.pop_front();
}

void HYVirtualCamera::push() {
    FrameSupplier next;
    if (std::lock_guard lock(mutex_); !waiting_.empty()) {
        next = std::move(waiting_.front());
        waiting_.pop_front();
    }
    if (!isStarted_ || !*isWatched_) {
        sink_.reset();
        picture_.reset();
        return;
    }
    if (const RenderedFrameRef frame = next ? next() : nullptr) picture_ = fitted(frame->pixelBuffer);
    if (!picture_) return;
    if (!sink_ || sink_->isBroken()) sink_ = CameraLink::connect();
    if (sink_) sink_->ask({.camera = record.id, .picture = picture_});
}

// What the program has drawn lies in shared memory, and goes as it is; a source's picture that it passed on does not.
PixelBufferRef HYVirtualCamera::fitted(const PixelBufferRef& picture) {
    if (!picture) return nullptr;
    if (picture->size() == record.size() && picture->descriptor() >= 0 && picture->format() == PixelFormat::BGRA)
        return picture;
    auto target = pool_.take();
    if (!target) return nullptr;
    QRectF area({}, QSizeF(picture->size()).scaled(record.size(), Qt::KeepAspectRatio));
    area.moveCenter(QRectF({}, record.size()).center());
    Canvas canvas(std::move(target));
    canvas.clear(Qt::black);
    canvas.drawImage(Image(picture), area);
    return canvas.finish();
}

} // namespace vela
