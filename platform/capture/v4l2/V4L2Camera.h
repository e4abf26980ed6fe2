#pragma once

#include "platform/capture/Camera.h"
#include "platform/capture/v4l2/V4L2Node.h"

namespace vela {

// A camera behind a /dev/video…
class V4L2Camera : public Camera {
public:
    V4L2Camera(CameraIdentity identity, QString path) : Camera(std::move(identity)), path_(std::move(path)) {}

    // From the node's folder in /sys, which everybody may read.
    static CameraIdentity identify(const QString& folder);
    // Asks the driver what it offers. Once, before the camera is handed out.
    void examine(const V4L2Node& node);

    QList<int> supportedModes(CameraControl control) const override { return modes_.value(control); }

private:
    static Offer offerOf(const V4L2Node& node);
    Result<Offer> selectInput(const QString& inputSourceID) override;
    Result<void> applyMode(CameraControl control, int mode) override;
    Result<void> capture(CaptureRun& run, const CameraFormat& format, MediaTime frameDuration) override;

    const QString path_;
    QMap<CameraControl, QList<int>> modes_;
};

} // namespace vela
