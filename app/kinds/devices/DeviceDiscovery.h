#pragma once

#include "platform/object/ClassRegistry.h"

namespace vela {

class HYDeviceManager;
class NMMCaptureDevice;

// Finds the devices of one family. The registry makes one of each kind, which begins in `setup` and must not ask for
// the shared registry there. A kind adds itself from its own file:
//
//     static const bool added = DeviceDiscoveries::shared().add<NMMNDISourceManager>("NMMNDISourceManager");
class DeviceDiscovery : public Object {
public:
    explicit DeviceDiscovery(const Weak<HYDeviceManager>& registry) : registry_(registry) {}
    // Shows wait until all say so: only for a first scan that is brief, and does not need the main thread.
    virtual bool isInitilized() const { return true; }

protected:
    // On any thread. Sources have followed when these return.
    void didAddCaptureDevice(const Ref<NMMCaptureDevice>& device) const;
    void didRemoveCaptureDevice(const Ref<NMMCaptureDevice>& device) const;

private:
    const Weak<HYDeviceManager> registry_;
};

using DeviceDiscoveries = ClassRegistry<DeviceDiscovery, const Weak<HYDeviceManager>&>;

} // namespace vela
