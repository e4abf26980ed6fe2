#pragma once

#include "app/core/outputs/providers/HYVideoProvider.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/threads/PreciseTimer.h"

#include <deque>

namespace vela {

class CameraLink;

// A camera that other programs see for as long as this lives. While it is started and somebody watches, it pushes the
// pictures that it is given at its own rate; else none of them is even made. Safe from any thread.
class HYVirtualCamera {
public:
    // `onWatched` hears of each change, on a queue.
    HYVirtualCamera(const HYVirtualCameraBase& record, double frameDuration, std::function<void(bool)> onWatched);
    ~HYVirtualCamera();

    const HYVirtualCameraBase record;
    void setStarted(bool isStarted) { isStarted_ = isStarted; }
    // Never waits.
    void take(const FrameSupplier& supplier);

private:
    void push();
    PixelBufferRef fitted(const PixelBufferRef& picture);

    const std::shared_ptr<std::atomic<bool>> isWatched_ = std::make_shared<std::atomic<bool>>();
    std::atomic<bool> isStarted_ = false;
    std::mutex mutex_; // for the next
    std::deque<FrameSupplier> waiting_;
    // The timer's.
    PixelBufferPool pool_;
    PixelBufferRef picture_;
    std::unique_ptr<CameraLink> sink_;
    HYPreciseTimer timer_;
};

} // namespace vela
