#include "app/core/audio/outputs/EngineOutputs.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/outputs/HYAudioOutputTemplateDevice.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

EngineOutputs::EngineOutputs(const Ref<HYAudioGraph>& engine)
    : engine_(engine), queue_(instanceName("outputdevicesQueue")) {}

void EngineOutputs::setup() {
    manager_ = make<HYAudioOutputDeviceManager>(weakOf<EngineOutputs>(this));
}

void EngineOutputs::audioOutputDeviceManagerDidFindFirstDevices(const QList<Ref<HYAudioOutputDevice>>& devices) {
    for (const auto& device : devices) {
        device->setDelegate(weakOf<EngineOutputs>(this));
        std::lock_guard lock(mutex_);
        devices_.append(device);
    }
    post(HYAudioFoundOutputDevicesNotification, devices.value(0));
}

// Devices

void EngineOutputs::addDevice(const Ref<AudioOutput>& device) {
    device->setDelegate(weakOf(this));
    {
        std::lock_guard lock(mutex_);
        devices_.removeIf([&](const auto& one) { return one->deviceUID() == device->deviceUID(); });
        devices_.append(device);
    }
    post(HYAudioAddedOutputDeviceNotification, device);
}

void EngineOutputs::removeDevice(const Ref<AudioOutput>& device) {
    const auto known = outputDeviceForUID(device->deviceUID());
    if (known) {
        known->cleanup();
        std::lock_guard lock(mutex_);
        devices_.removeOne(known);
    }
    post(HYAudioRemovedOutputDeviceNotification, device,
         {{"templateDevice", toVariant(make<HYAudioOutputTemplateDevice>(*device))}});
}

QList<Ref<AudioOutput>> EngineOutputs::availableOutputDevices() const {
    std::lock_guard lock(mutex_);
    return devices_;
}

Ref<AudioOutput> EngineOutputs::outputDeviceForUID(const QString& uid) const {
    for (const auto& device : availableOutputDevices())
        if (device->deviceUID() == lastingUid(uid)) return device;
    return nullptr;
}

Ref<AudioOutput> EngineOutputs::defaultOutputDevice() const {
    const auto device = manager_->defaultOutputDevice();
    return device ? outputDeviceForUID(device->deviceUID()) : nullptr;
}

void EngineOutputs::cleanup() {
    manager_->cleanup();
    const auto devices = availableOutputDevices();
    {
        std::lock_guard lock(mutex_);
        devices_.clear();
    }
    for (const auto& device : devices) device->cleanup();
}

// Mixes

AudioStatus EngineOutputs::connectMix(uint32_t mix, const Ref<AudioOutput>& wanted, const QList<int>& channelMap) {
    const auto device = wanted ? wanted : defaultOutputDevice();
    const auto engine = engine_.lock();
    const auto ring = engine ? engine->ringBufferForMix(mix) : nullptr;
    if (!device || !ring) return AudioBadArgument;
    const AudioStatus status =
        device->connectMix(mix, channelMap, engine->internalStreamBasicDescription(), ring, engine->mixClock());
    if (!status) post(HYAudioConnectedOutputDeviceNotification, device, {{"mixID", mix}});
    return status;
}

AudioStatus EngineOutputs::disconnectMix(uint32_t mix, const Ref<AudioOutput>& device, const QList<int>& channelMap) {
    const AudioStatus status = device ? device->disconnectMix(mix, channelMap) : AudioBadArgument;
    if (!status) post(HYAudioDisconnectedOutputDeviceNotification, device, {{"mixID", mix}, {"stopError", 0u}});
    return status;
}

void EngineOutputs::reconnectOutputDevices() {
    queue_.async([self = refOf(this)] {
        const auto engine = self->engine_.lock();
        if (!engine) return;
        for (const auto& device : self->availableOutputDevices())
            if (device->audioStreamIsConnected())
                logAudioError(device->reconnectWithStreamDescription(engine->internalStreamBasicDescription()),
                              QStringLiteral("ERROR reconnecting output device %1: %2").arg(device->name()));
    });
}

// Telling

void EngineOutputs::outputDeviceConfigurationChanged(const Ref<AudioOutput>& device) {
    post(HYAudioOutputDeviceConfigurationChangedNotification, device);
}

void EngineOutputs::outputDeviceConfigurationChangedAndStopped(const Ref<AudioOutput>& device) {
    post(HYAudioDisconnectedOutputDeviceNotification, device, {{"stopError", 2u}});
}

void EngineOutputs::outputDeviceStoppedAbnormally(const Ref<AudioOutput>& device) {
    post(HYAudioDisconnectedOutputDeviceNotification, device, {{"stopError", 1u}});
}

void EngineOutputs::post(const QString& name, const Ref<AudioOutput>& device, QVariantMap userInfo) const {
    userInfo["outputDevice"] = toVariant(device);
    Queue::main().async([weak = engine_, name, userInfo] {
        if (const auto engine = weak.lock()) NotificationCenter::shared().post(name, engine.get(), userInfo);
    });
}

} // namespace vela
