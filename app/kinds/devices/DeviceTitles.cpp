#include "app/kinds/devices/DeviceTitles.h"

#include "app/kinds/devices/HYDeviceManager.h"

namespace vela {

QString titleOfDevice(const Ref<HYDevice>& device) {
    if (!device) return {};
    const QString name = device->name, identifier = device->deviceIdentifier();
    const auto& registry = HYDeviceManager::sharedDeviceManager();
    const auto alike = device->isVideoDevice() ? registry.videoDevices() : registry.audioDevices();
    const auto before = std::ranges::count_if(
        alike, [&](const auto& other) { return other->name() == name && other->deviceIdentifier() < identifier; });
    return before == 0 ? name : QStringLiteral("%1 (%2)").arg(name).arg(before + 1);
}

} // namespace vela
