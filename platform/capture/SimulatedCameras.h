#pragma once

#include "platform/capture/Cameras.h"

#include <QColor>

namespace vela {

// A camera that sends pictures of one colour, at its rate, in the pixel buffers that a real one would.
class SimulatedCamera : public Camera {
public:
    struct Description {
        CameraIdentity identity;
        // The first is set at the beginning. Unless others are given: YUYV 640 × 360 at 30 and 15 a second, YUYV and
        // Motion JPEG 1280 × 720 at 10 and at 60 and 30, NV12 320 × 240 at 30.
        QList<CameraFormat> formats;
        QList<CameraInputSource> inputSources;
        QMap<CameraControl, QList<int>> modes; // the last of each is set at the beginning
        QColor color = Qt::red;
    };
    explicit SimulatedCamera(Description description);

    void setColor(const QColor& color) { color_ = color.rgb(); }
    // From now on it fails in that way; none: it works again.
    void setFault(std::optional<CaptureFault> fault) { fault_ = fault ? int(*fault) : 0; }
    bool isRunning() const { return isRunning_; }

    QList<int> supportedModes(CameraControl control) const override { return description_.modes.value(control); }

private:
    void setup() override;
    Result<Offer> selectInput(const QString& inputSourceID) override;
    Result<void> applyMode(CameraControl control, int mode) override;
    Result<void> capture(CaptureRun& run, const CameraFormat& format, MediaTime frameDuration) override;
    Result<void> state() const;

    Description description_;
    std::atomic<QRgb> color_;
    std::atomic<int> fault_ = 0;
    std::atomic<bool> isRunning_ = false;
};

// Cameras for tests, made by std::make_shared. Observers are told on the caller's thread.
class SimulatedCameras : public Cameras {
public:
    Ref<SimulatedCamera> plugIn(SimulatedCamera::Description description);
    void unplug(const Ref<Camera>& camera) { remove(camera); }
    using Cameras::add, Cameras::setSilentCameras;
};

} // namespace vela
