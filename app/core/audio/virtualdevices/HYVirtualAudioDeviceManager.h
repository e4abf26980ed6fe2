#pragma once

#include "app/core/audio/virtualdevices/HYVirtualAudioDevice.h"

namespace vela {

// All virtual audio devices of the application: those that publish an output's mix, and those that the user made for
// other programs to play into. From any thread; what talks to the driver runs on a queue, one after the other, unless
// it says otherwise.
class HYVirtualAudioDeviceManager {
public:
    using Device = Ref<HYVirtualAudioDevice>;
    using Completion = std::function<void(const std::optional<Error>&)>;
    static inline const QString ErrorDomain = QStringLiteral("HYVirtualAudioDeviceManagerError");

    static HYVirtualAudioDeviceManager& shared();

    // Starts the driver unless one runs, in the background, and again whenever it has gone. At launch.
    void startVirtualAudioDriver();
    // From now on a driver that has gone stays away. At the end.
    void stopWatchingVirtualAudioDriver();
    // Frees what a process of the application may have left locked. At launch and at the end.
    void resetVirtualAudioDriver();

    // `completion` runs on the main queue with the device, or null.
    void addVirtualAudioDevice(const QString& displayName, const QString& identifier, double audioSampleRate,
                               uint32_t bufferFrameSize, uint8_t deviceType, const Ref<VirtualAudioClient>& destination,
                               std::function<void(const Device&)> completion);
    void removeVirtualAudioDevice(const Device& device);
    void removeVirtualAudioDeviceFor(const VirtualAudioClient& destination);
    // `completion` runs on the main queue.
    void updateVirtualAudioDevice(const Device& device, const QString& name, double sampleRate, Block completion = {});
    void updateVirtualAudioDeviceTitleFor(const VirtualAudioClient& destination, const QString& name);
    // The devices that publish mixes of this engine, in the order in which they were added.
    QList<Device> getVirtualAudioDevicesForAudioEngine(const HYAudioGraph& engine) const;

    // Devices that others play into. The list is read at once; the rest ends with `completion` on the main queue.
    QList<HYCaptureAudioDevice> getCaptureDeviceList() const;
    // Adds a device that others play into. A name that is taken gets a number behind it.
    void addCaptureAudioDevice(const QString& displayName, Completion completion);
    void updateCaptureAudioDevice(const QString& deviceUID, const QString& name, Completion completion);
    void removeCaptureAudioDevice(const QString& deviceUID);

private:
    HYVirtualAudioDeviceManager();
    void reviveDriver();
    QList<Device> audioDevices() const;
    Device findAudioDevice(const VirtualAudioClient& destination) const;
    QString createUniqueAudioDeviceName(const QString& name) const;

    const Queue serialQueue_;
    mutable std::mutex mutex_; // guards the next
    QList<Device> audioDevices_;
    Token captureDevicesChanged_;
    Timer driverWatch_;    // this and the next belong to the queue
    int startsInVain_ = 0; // in a row
};

// Posted after an output's device came or went.
inline const QString HYVirtualAudioDeviceManagerContentDidChange =
    QStringLiteral("HYVirtualAudioDeviceManagerContentDidChange");
// Posted on a thread of the driver's signals.
inline const QString HYVirtualAudioDeviceManagerCaptureDevicesDidChange =
    QStringLiteral("HYVirtualAudioDeviceManagerCaptureDevicesDidChange");
// With the device's UID under "deviceUID", also when it could not be renamed.
inline const QString HYVirtualAudioDeviceManagerCaptureDeviceDidRenamed =
    QStringLiteral("HYVirtualAudioDeviceManagerCaptureDeviceDidRenamed");

} // namespace vela
