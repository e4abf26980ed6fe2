#include "app/kinds/devices/DeviceDiscovery.h"

#include "app/kinds/devices/HYDeviceManager.h"

namespace vela {

void DeviceDiscovery::didAddCaptureDevice(const Ref<NMMCaptureDevice>& device) const {
    if (const auto registry = registry_.lock()) registry->addCaptureDevice(device);
}

void DeviceDiscovery::didRemoveCaptureDevice(const Ref<NMMCaptureDevice>& device) const {
    if (const auto registry = registry_.lock()) registry->removeCaptureDevice(device);
}

} // namespace vela
