#pragma once

#include "devices/DeviceDiscovery.h"

namespace vela {

class DeckLinkDevice;
class DeckLinkDeviceBrowser;

// Finds the inputs of DeckLink cards; none without a driver, or with one that is too old.
class NMMDeckLinkCaptureDeviceManager : public DeviceDiscovery {
public:
    using DeviceDiscovery::DeviceDiscovery;

protected:
    void setup() override;

private:
    void didAddDevice(const Ref<DeckLinkDevice>& device);
    void didRemoveDevice(const Ref<DeckLinkDevice>& device);

    Ref<DeckLinkDeviceBrowser> deviceBrowser_;
    std::map<Ref<DeckLinkDevice>, Ref<NMMCaptureDevice>> devices_; // belongs to the browser's queue
    Token added_, removed_;
};

} // namespace vela
