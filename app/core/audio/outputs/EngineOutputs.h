#pragma once

#include "app/core/audio/devices/HYAudioOutputDeviceManager.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYAudioGraph;

// The sound devices that one engine can play its mixes on. Every change is told by a notification on the main queue,
// with the engine as sender. Safe from any thread.
class EngineOutputs : public Object, public HYAudioOutputDeviceDelegate, public HYAudioOutputDeviceManagerDelegate {
public:
    explicit EngineOutputs(const Ref<HYAudioGraph>& engine);

    // A device of the same UID is replaced.
    void addDevice(const Ref<AudioOutput>& device);
    // By its UID, also when the engine knows another object for it.
    void removeDevice(const Ref<AudioOutput>& device);
    QList<Ref<AudioOutput>> availableOutputDevices() const;
    Ref<AudioOutput> outputDeviceForUID(const QString& uid) const;
    // Null when the system has none.
    Ref<AudioOutput> defaultOutputDevice() const;

    // Without a device it is the default one.
    AudioStatus connectMix(uint32_t mix, const Ref<AudioOutput>& device, const QList<int>& channelMap);
    AudioStatus disconnectMix(uint32_t mix, const Ref<AudioOutput>& device, const QList<int>& channelMap);
    // After the engine's time or rate began anew. Returns at once.
    void reconnectOutputDevices();
    void cleanup();

    void outputDeviceConfigurationChanged(const Ref<AudioOutput>& device) override;
    void outputDeviceConfigurationChangedAndStopped(const Ref<AudioOutput>& device) override;
    void outputDeviceStoppedAbnormally(const Ref<AudioOutput>& device) override;

    void audioOutputDeviceManagerDidFindFirstDevices(const QList<Ref<HYAudioOutputDevice>>& devices) override;
    void audioOutputDeviceManagerDidAddDevice(const Ref<HYAudioOutputDevice>& device) override { addDevice(device); }
    void audioOutputDeviceManagerDidRemoveDevice(const Ref<HYAudioOutputDevice>& device) override {
        removeDevice(device);
    }

protected:
    void setup() override;

private:
    void post(const QString& name, const Ref<AudioOutput>& device, QVariantMap userInfo = {}) const;

    const Weak<HYAudioGraph> engine_;
    const Queue queue_; // devices are rebuilt on it
    mutable std::mutex mutex_;
    QList<Ref<AudioOutput>> devices_;
    Ref<HYAudioOutputDeviceManager> manager_;
};

// The user info has the device under "outputDevice", and …
// … the mix under "mixID".
inline const QString HYAudioConnectedOutputDeviceNotification =
    QStringLiteral("HYAudioConnectedOutputDeviceNotification");
// … the reason under "stopError": 0 as wanted, with "mixID"; 1 abnormally; 2 the device changed.
inline const QString HYAudioDisconnectedOutputDeviceNotification =
    QStringLiteral("HYAudioDisconnectedOutputDeviceNotification");
inline const QString HYAudioOutputDeviceConfigurationChangedNotification =
    QStringLiteral("HYAudioOutputDeviceConfigurationChangedNotification");
inline const QString HYAudioAddedOutputDeviceNotification = QStringLiteral("HYAudioAddedOutputDeviceNotification");
// … which is one of the first that there ever were.
inline const QString HYAudioFoundOutputDevicesNotification = QStringLiteral("HYAudioFoundOutputDevicesNotification");
// … its placeholder under "templateDevice".
inline const QString HYAudioRemovedOutputDeviceNotification = QStringLiteral("HYAudioRemovedOutputDeviceNotification");

} // namespace vela
