#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"

namespace vela {

class DeckLinkDevice;
class DeckLinkDeviceBrowser;

// Finds the inputs of DeckLink cards; none without a driver, or with one that is too old.
class NMMDeckLinkCaptureDeviceManager : public DeviceDiscovery {
public:
    explicit NMMDeckLinkCaptureDeviceManager(const Weak<HYDeviceManager>& registry)
        : DeviceDiscovery(registry), registry_(registry) {}
    // A show that opened during the first scan would take the first input for all of that model.
    bool isInitilized() const override { return !isInFirstScan_; }

protected:
    void setup() override;

private:
    void addNewDevices();
    void didRemoveDevice(const Ref<DeckLinkDevice>& device);

    const Weak<HYDeviceManager> registry_;
    Ref<DeckLinkDeviceBrowser> deviceBrowser_;
    std::map<Ref<DeckLinkDevice>, Ref<NMMCaptureDevice>> devices_; // belongs to the browser's queue
    std::atomic<bool> isInFirstScan_ = false;
    Token added_, removed_;
};

} // namespace vela
