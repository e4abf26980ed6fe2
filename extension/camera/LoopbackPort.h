#pragma once

#include "extension/camera/CameraPort.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/data/FileDescriptor.h"

namespace vela {

// Writes into a free v4l2loopback device; first into those whose label begins with our name. The user has loaded the
// driver, and so has chosen how many there are and what they are called.
class LoopbackPort : public CameraPort {
public:
    explicit LoopbackPort(const HYVirtualCameraBase& camera);

    bool isUsable() const override { return device_.has_value(); }
    int countReaders() override;
    bool hasReaders() const override { return readers_ > 0; }
    void send(const QByteArray& yuyv) override;

private:
    bool take(const QString& name, const HYVirtualCameraBase& camera);
    // Takes over who came and went since the last time; false when nobody did.
    bool followReaders();

    const QSize size_;
    QSize shownSize_; // another one as long as somebody reads who knows no other
    std::optional<FileDescriptor> device_;
    const FileDescriptor events_;
    int watch_ = -1, opened_ = 0, readers_ = 0;
};

} // namespace vela
