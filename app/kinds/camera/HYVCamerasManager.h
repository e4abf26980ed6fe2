#pragma once

#include "app/base/shell/extensions/VirtualDeviceAddOns.h"
#include "libs/virtualcamera/CameraLink.h"
#include "libs/virtualcamera/HYVirtualCameraBase.h"
#include "platform/threads/Queue.h"

namespace vela {

// Keeps the process of the virtual cameras running while there are any, and tells it each second which they are. The
// extension counts as installed when the machine has a way to show cameras and the user has not removed it. Safe from
// any thread; nothing waits for the process.
class HYVCamerasManager : public CameraExtension {
public:
    static HYVCamerasManager& shared();
    bool isInstalled() const { return ExtensionStatus(extensionStatus()) == ExtensionStatus::Installed; }

    QString bundleVersion() const override;
    QString installedVersion() const override { return installedVersion_; } // of a process that runs
    void installExtension(Completion completion) override;
    void removeExtension(Completion completion) override;

    // `onWatched` hears once a second, on a queue, whether another program reads the camera.
    void addVirtualCamera(const HYVirtualCameraBase& record, std::function<void(bool)> onWatched);
    void removeVirtualCamera(const QString& id);
    void crashCameraExtension();

protected:
    void setup() override;

private:
    struct Camera {
        HYVirtualCameraBase record;
        std::function<void(bool)> onWatched;
    };
    void keepAlive();
    void updateStatus();
    void getExtensionProvider();
    std::optional<QString> write(const QString& property, const QString& value, const QString& camera = {});

    Property<QString> installedVersion_{this, "installedVersion"};
    const Queue queue_{QStringLiteral("HYVCamerasManager")}; // has the rest
    QList<Camera> cameras_;
    std::unique_ptr<CameraLink> provider_;
    double nextLaunch_ = 0;
    Timer timer_;
};

} // namespace vela
