// The capture devices of the machine, also those that are offline.
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/remote/api/ApiType.h"

namespace vela {

namespace {

QList<ApiMember> allDevices(const ApiObject&) {
    HYDeviceManager::Devices devices = HYDeviceManager::sharedDeviceManager().devices;
    devices.removeIf([](const auto& device) { return device->deviceIdentifier().isEmpty(); }); // it has no address
    return apiMembers(devices, [](const HYDevice& device) { return device.deviceIdentifier(); });
}

ApiType::Attributes attributes(const ApiObject& object) {
    const auto device = object.as<HYDevice>();
    return {{"name", device->name()},
            {"device-type", device->deviceTypeIdentifier()},
            {"video", device->isVideoDevice()},
            {"audio", device->isAudioDevice()},
            {"connected", device->connected()}};
}

const bool added =
    addApiType({.name = "devices", .notFound = "Device not found: ", .members = allDevices, .attributes = attributes});

} // namespace

} // namespace vela
