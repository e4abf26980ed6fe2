#pragma once

#include "platform/object/Property.h"

#include <functional>

namespace vela {

// The add-ons by which other programs see a show as a camera and as a sound device. Whoever makes them provides these
// objects; the preferences show their state. Main thread.

enum class ExtensionStatus { Unknown, NotInstalled, Installed, OtherVersion, AwaitingApproval };

class CameraExtension : public Object {
public:
    Property<int> extensionStatus{this, "extensionStatus", 0}; // of ExtensionStatus; changes on any thread
    virtual QString bundleVersion() const = 0;                 // that comes with the application
    virtual QString installedVersion() const = 0;
    // `completion` gets an empty error when all went well.
    using Completion = std::function<void(const Error&)>;
    virtual void installExtension(Completion completion) = 0;
    virtual void removeExtension(Completion completion) = 0;
    virtual void openApprovalSettings() {}
};

// An add-on that is installed as a file of the system.
class DevicePlugIn : public Object {
public:
    virtual void updateStatus() = 0; // looks again
    virtual bool isInstalled() const = 0;
    virtual bool isLatest() const = 0;
    virtual QString statusMessage() const = 0;
    virtual void install() = 0;
    virtual void remove() = 0;
};

// Null until somebody provides them.
struct VirtualDeviceAddOns {
    Ref<CameraExtension> cameraExtension;
    Ref<DevicePlugIn> cameraPlugIn; // of the older kind
    Ref<DevicePlugIn> audioDriver;
    static VirtualDeviceAddOns& shared();
};

} // namespace vela
