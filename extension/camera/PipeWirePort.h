#pragma once

#include "extension/camera/CameraPort.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/pipewire/PipeWireNode.h"

#include <QSet>
#include <atomic>

namespace vela {

// A camera among PipeWire's nodes. We drive it: each picture that is sent is one cycle.
class PipeWirePort : public CameraPort {
public:
    explicit PipeWirePort(const HYVirtualCameraBase& camera);
    ~PipeWirePort() override;

    bool isUsable() const override { return node_.isUsable(); }
    int countReaders() override { return isUsable() ? readers_.load() : 0; }
    bool hasReaders() const override { return readers_ > 0; }
    void send(const QByteArray& yuyv) override;

private:
    void watchLinks();
    void askForBuffers();

    const QSize size_;
    pw_registry* registry_ = nullptr;
    spa_hook registryHook_{};
    QSet<uint32_t> links_; // from our node; under the loop's lock
    uint64_t sequence_ = 0;
    std::atomic<int> readers_ = 0;
    PipeWireNode node_;
};

} // namespace vela
