#pragma once

#include "extension/camera/CameraPort.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/pipewire/PipeWireContext.h"

#include <QSet>
#include <atomic>

namespace vela {

// A camera among PipeWire's nodes. We drive it: each picture that is sent is one cycle.
class PipeWirePort : public CameraPort {
public:
    explicit PipeWirePort(const HYVirtualCameraBase& camera);
    ~PipeWirePort() override;

    bool isUsable() const override { return stream_ && !hasFailed_; }
    int countReaders() override { return hasFailed_ ? 0 : readers_.load(); }
    bool hasReaders() const override { return readers_ > 0; }
    void send(const QByteArray& yuyv) override;

private:
    void publish(const HYVirtualCameraBase& camera);
    void watchLinks();
    void askForBuffers();

    const QSize size_;
    pw_thread_loop* loop_ = nullptr;
    PipeWireContext context_;
    pw_core* core_ = nullptr;
    pw_registry* registry_ = nullptr;
    pw_stream* stream_ = nullptr;
    spa_hook streamHook_{}, registryHook_{};
    QSet<uint32_t> links_; // from our node; under the loop's lock
    uint64_t sequence_ = 0;
    std::atomic<int> readers_ = 0;
    std::atomic<bool> hasFailed_ = false;
};

} // namespace vela
