#include "app/core/audio/virtualdevices/EngineVirtualDevices.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

void EngineVirtualDevices::setup() {
    contentChanged_ = NotificationCenter::shared().observe(this, HYVirtualAudioDeviceManagerContentDidChange, nullptr,
                                                           [this](Notification&) { update(); });
}

QList<Ref<HYVirtualAudioDevice>> EngineVirtualDevices::devices() const {
    const auto engine = engine_.lock();
    if (!engine) return {};
    return HYVirtualAudioDeviceManager::shared().getVirtualAudioDevicesForAudioEngine(*engine);
}

void EngineVirtualDevices::update() {
    std::lock_guard lock(updating_); // the latest list comes last
    const auto present = devices();
    if (const auto engine = engine_.lock()) engine->setRealtimeOutputs({present.begin(), present.end()});
}

void EngineVirtualDevices::adjustVirtualAudioDevicesSampleRate() {
    const auto engine = engine_.lock();
    for (const auto& device : devices())
        HYVirtualAudioDeviceManager::shared().updateVirtualAudioDevice(device, {}, engine->sampleRate());
}

void EngineVirtualDevices::cleanup() {
    for (const auto& device : devices()) HYVirtualAudioDeviceManager::shared().removeVirtualAudioDevice(device);
    contentChanged_.reset();
}

} // namespace vela
