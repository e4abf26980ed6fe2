#include "app/core/audio/virtualdevices/EngineVirtualDevices.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

QString nameFor(const VirtualAudioClient& destination) {
    return QStringLiteral("velaCast: ") + destination.title();
}

} // namespace

void EngineVirtualDevices::setup() {
    contentChanged_ = NotificationCenter::shared().observe(this, HYVirtualAudioDeviceManagerContentDidChange, nullptr,
                                                           [this](Notification&) { update(); });
}

QList<Ref<HYVirtualAudioDevice>> EngineVirtualDevices::devices() const {
    const auto engine = engine_.lock();
    if (!engine) return {};
    return HYVirtualAudioDeviceManager::shared().getVirtualAudioDevicesForAudioEngine(engine->contextIdentifier());
}

void EngineVirtualDevices::update() {
    std::lock_guard lock(updating_); // the latest list comes last
    const auto present = devices();
    if (const auto engine = engine_.lock()) engine->setRealtimeOutputs({present.begin(), present.end()});
}

void EngineVirtualDevices::adjustVirtualAudioDevicesSampleRate() {
    for (const auto& device : devices())
        if (const auto destination = device->outputDestination()) updateVirtualAudioDeviceTitle(*destination);
}

void EngineVirtualDevices::updateVirtualAudioDeviceTitle(const VirtualAudioClient& destination) {
    const auto engine = engine_.lock();
    for (const auto& device : devices()) {
        const auto other = device->outputDestination();
        if (!engine || !other || other->uuid() != destination.uuid()) continue;
        HYVirtualAudioDeviceManager::shared().updateVirtualAudioDevice(device, nameFor(destination),
                                                                       engine->sampleRate());
        return;
    }
}

void EngineVirtualDevices::cleanup() {
    for (const auto& device : devices()) HYVirtualAudioDeviceManager::shared().removeVirtualAudioDevice(device);
    contentChanged_.reset();
}

} // namespace vela
