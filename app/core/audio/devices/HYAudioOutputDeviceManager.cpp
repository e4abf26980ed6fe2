#include "app/core/audio/devices/HYAudioOutputDeviceManager.h"

#include "platform/threads/Log.h"

#include <algorithm>

namespace vela {

namespace {

using Devices = QList<Ref<HYAudioOutputDevice>>;

// The devices of the first list whose UIDs are not in the other.
Devices without(const Devices& devices, const Devices& others) {
    Devices rest;
    for (const auto& device : devices)
        if (std::none_of(others.begin(), others.end(),
                         [&](const auto& other) { return other->deviceUID() == device->deviceUID(); }))
            rest.append(device);
    return rest;
}

} // namespace

void HYAudioOutputDeviceManager::setup() {
    updateOutputDevices();
    std::lock_guard lock(mutex_);
    listener_ = devices_->observe(0, AudioDevices::DeviceList, [weak = weakOf(this)] {
        Queue::main().async([weak] {
            if (const auto self = weak.lock()) self->updateOutputDevices();
        });
    });
}

void HYAudioOutputDeviceManager::cleanup() {
    std::lock_guard lock(mutex_);
    listener_.reset();
}

Devices HYAudioOutputDeviceManager::outputDevices() const {
    std::lock_guard lock(mutex_);
    return outputDevices_;
}

Devices HYAudioOutputDeviceManager::currentlyConnectedOutputDevices() const {
    Devices present;
    for (const auto& info : devices_->devices()) {
        if (!info.outputChannels) continue;
        const auto known = std::find_if(lastDevices_.begin(), lastDevices_.end(),
                                        [&](const auto& device) { return device->deviceID() == info.id; });
        present.append(known != lastDevices_.end() ? *known : make<HYAudioOutputDevice>(info));
    }
    return present;
}

Ref<HYAudioOutputDevice> HYAudioOutputDeviceManager::defaultOutputDevice() const {
    const auto id = devices_->defaultDevice(AudioDevices::Output);
    for (const auto& device : outputDevices())
        if (device->deviceID() == id) return device;
    velaLog(LogAudio, 1, QStringLiteral("Error getting default device: (%1)").arg(AudioBadDevice));
    return nullptr;
}

void HYAudioOutputDeviceManager::updateOutputDevices() {
    std::unique_lock lock(mutex_);
    const bool isFirst = lastDevices_.isEmpty();
    const Devices before = lastDevices_, present = outputDevices_ = currentlyConnectedOutputDevices();
    if (!present.isEmpty()) lastDevices_ = present;
    lock.unlock();

    const Devices added = without(present, before), removed = without(before, present);
    for (const auto& device : present)
        if (!device->deviceIsConnected()) device->deviceIsConnected = true;
    for (const auto& device : removed) device->deviceIsConnected = false;
    const auto delegate = delegate_.lock();
    if (present.isEmpty() || !delegate) return;
    if (isFirst) return delegate->audioOutputDeviceManagerDidFindFirstDevices(present);
    for (const auto& device : added) delegate->audioOutputDeviceManagerDidAddDevice(device);
    for (const auto& device : removed) delegate->audioOutputDeviceManagerDidRemoveDevice(device);
}

} // namespace vela
