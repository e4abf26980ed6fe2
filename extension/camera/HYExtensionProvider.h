#pragma once

#include "extension/camera/ManagedCameraDeviceSource.h"
#include "libs/virtualcamera/CameraLink.h"

namespace vela {

// Keeps one camera for each that the application asks for, and takes them all away when it stops asking. Any thread.
class HYExtensionProvider {
public:
    static constexpr double timerInterval = 10; // s between two checks, and of silence that is put up with

    // Answers a client until it has gone. A camera is fed by it from its first picture to then.
    void serve(CameraLink& client);
    // What the property reads afterwards; none for an unknown one. A value that makes no sense changes nothing.
    std::optional<QString> setProperty(const QString& property, const QString& value);
    void checkKeepAlive(double now);
    QStringList cameraIDs() const;

private:
    using Camera = std::shared_ptr<ManagedCameraDeviceSource>;
    bool applyKeepAlive(const QString& text);
    bool applyAddCamera(const QString& text);
    bool applyRemoveCamera(const QString& id);
    void addCamera(const HYVirtualCameraBase& record);
    Camera find(const QString& id) const;

    mutable std::recursive_mutex mutex_;
    QList<Camera> managedCameraDeviceSources_;
    double lastKeepAliveTime_ = 0; // by the host's clock, which nobody sets
};

} // namespace vela
