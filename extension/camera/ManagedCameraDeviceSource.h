#pragma once

#include "extension/camera/CameraPort.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/frames/PixelBuffer.h"
#include "platform/threads/PreciseTimer.h"

namespace vela {

// One camera as other programs see it. They get the application's pictures while it feeds the camera, and else a
// placeholder; while nobody reads, nothing is sent. Safe from any thread.
class ManagedCameraDeviceSource {
public:
    static bool canShow(const HYVirtualCameraBase& record);
    explicit ManagedCameraDeviceSource(const HYVirtualCameraBase& record);
    ~ManagedCameraDeviceSource();

    const QString deviceID; // random for a record whose id is no UUID
    int streamingCounter() const { return streamingCounter_; }

    // Starts and stops nest.
    void startStreamingSink() { ++streamingSinkCounter_; }
    void stopStreamingSink() { --streamingSinkCounter_; }
    // Sends the picture to the readers; drops it when it has another size.
    void handleSinkBuffer(const PixelBuffer& picture);

private:
    void tick();
    void openPorts();
    void send(const QByteArray& yuyv);

    const HYVirtualCameraBase virtualCamera_;
    const QByteArray placeholder_;
    std::atomic<int> streamingCounter_ = 0, streamingSinkCounter_ = 0;
    std::mutex mutex_; // for the next three
    std::unique_ptr<CameraPort> loopback_, pipeWire_;
    QByteArray converted_;
    double nextOpening_ = 0;
    HYPreciseTimer timer_;
};

} // namespace vela
