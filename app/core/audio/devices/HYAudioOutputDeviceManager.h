#pragma once

#include "app/core/audio/devices/HYAudioOutputDevice.h"

namespace vela {

// Told on the main thread, but for the devices that are there when the manager is made.
class HYAudioOutputDeviceManagerDelegate {
public:
    virtual ~HYAudioOutputDeviceManagerDelegate() = default;
    // The first devices ever are not announced as added.
    virtual void audioOutputDeviceManagerDidFindFirstDevices(const QList<Ref<HYAudioOutputDevice>>&) {}
    virtual void audioOutputDeviceManagerDidAddDevice(const Ref<HYAudioOutputDevice>& device) = 0;
    virtual void audioOutputDeviceManagerDidRemoveDevice(const Ref<HYAudioOutputDevice>& device) = 0;
};

// Keeps the list of output devices. One that stays plugged in stays the same object; one that comes back is a new one.
// Safe from any thread.
class HYAudioOutputDeviceManager : public Object {
public:
    explicit HYAudioOutputDeviceManager(const Weak<HYAudioOutputDeviceManagerDelegate>& delegate = {})
        : delegate_(delegate) {}

    QList<Ref<HYAudioOutputDevice>> outputDevices() const;
    // Null when there is none.
    Ref<HYAudioOutputDevice> defaultOutputDevice() const;
    // The delegate hears nothing more.
    void cleanup();

protected:
    void setup() override;

private:
    // Under the lock.
    QList<Ref<HYAudioOutputDevice>> currentlyConnectedOutputDevices() const;
    // While there are none at all, those that were
    // there last count as present: they mostly come back together, when the sound server does, and play on.
    void updateOutputDevices();

    const std::shared_ptr<AudioDevices> devices_ = AudioDevices::shared();
    const Weak<HYAudioOutputDeviceManagerDelegate> delegate_;
    mutable std::mutex mutex_; // guards what follows
    QList<Ref<HYAudioOutputDevice>> outputDevices_, lastDevices_;
    Token listener_;
};

} // namespace vela
