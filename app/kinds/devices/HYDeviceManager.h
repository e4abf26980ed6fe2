#pragma once

#include "app/kinds/devices/DeviceDiscovery.h"
#include "app/kinds/devices/HYDevice.h"

namespace vela {

// All capture devices that were seen since the launch or are named by a show. One that vanishes stays, offline, so
// that its sources go on when it returns. Safe from any thread. Lookups answer null when there is no such device.
class HYDeviceManager : public Object {
public:
    using Devices = QList<Ref<HYDevice>>;

    static HYDeviceManager& sharedDeviceManager();
    // For tests: puts another in its place; after null a new one is made when it is asked for.
    static void setSharedDeviceManager(Ref<HYDeviceManager> manager);
    // With the discoveries of these names.
    explicit HYDeviceManager(QStringList discoveries = DeviceDiscoveries::shared().names())
        : discoveryNames_(std::move(discoveries)) {}

    template <typename T> Ref<T> discovery() const {
        for (const auto& each : discoveries_)
            if (auto found = std::dynamic_pointer_cast<T>(each)) return found;
        return nullptr;
    }
    // Whether the cameras and microphones that were there at the launch are listed.
    bool areDeviceListsInitialized() const;
    // Waits for that, but not for a camera that hangs.
    HYDeviceManager& waitForDeviceLists();

    // In the order in which they came. Only read.
    ListProperty<Ref<HYDevice>> devices{this, "devices"};
    Devices videoDevices() const { return videoDevicesWithType(HYDeviceType::Any); }
    Devices videoDevicesWithType(HYDeviceType type) const;
    Devices audioDevices() const;
    // What a source of the show may take that nobody has asked: it is there, and is neither what an output plays nor
    // what the show sends, or the show would see and hear itself.
    Devices free(Devices devices, const Show* show) const;

    Ref<HYDevice> deviceWithIdentifier(const QString& identifier) const;
    Ref<HYDevice> deviceForCaptureDevice(const Ref<NMMCaptureDevice>& device) const;
    Ref<HYDevice> videoDeviceForName(const QString& name) const;
    Ref<HYDevice> audioDeviceForName(const QString& name) const;
    // The device of a stored record, or a new one that is offline. No other stands in for it here: see StandInCameras.
    // Null only for a record that names nothing.
    Ref<HYDevice> deviceWithProperties(const QVariantMap& properties);
    // The device itself if it has that medium, else one that belongs with it.
    Ref<HYDevice> linkedDeviceWithMediaType(MediaType type, const Ref<HYDevice>& device) const;
    // With its identifier, where another has the same name.
    QString uniqueNameForDevice(const Ref<HYDevice>& device) const;

    // For discoveries. A device that comes takes the place of an offline one with its identifier.
    void addCaptureDevice(const Ref<NMMCaptureDevice>& device);
    void removeCaptureDevice(const Ref<NMMCaptureDevice>& device);

    QVariantList propertyListRepresentation() const;

protected:
    void setup() override;

private:
    void addDevice(const Ref<HYDevice>& device);
    void announce(const QString& notification, const Ref<NMMCaptureDevice>& device);

    const QStringList discoveryNames_;
    std::recursive_mutex mutex_; // held while a device comes or goes; lookups don't take it
    Token sizeObservation_;
    QList<Ref<DeviceDiscovery>> discoveries_;
};

// Posted on the main queue by the registry, with the NMMCaptureDevice under the key.
inline const QString HYDeviceManagerDidAddDeviceNotification = QStringLiteral("HYDeviceManagerDidAddDevice");
inline const QString HYDeviceManagerDidRemoveDeviceNotification = QStringLiteral("HYDeviceManagerDidRemoveDevice");
inline const QString HYDeviceManagerDeviceKey = QStringLiteral("HYDeviceManagerDevice");

} // namespace vela
