#include "app/kinds/devices/HYDeviceManager.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/show/Show.h"
#include "app/kinds/devices/HYTemplateCaptureDevice.h"
#include "app/kinds/devices/OwnFeeds.h"
#include "app/kinds/devices/cameras/SoundCaptureDevice.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/capture/SharedBackEnd.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QRegularExpression>
#include <thread>

namespace vela {

namespace {

template <typename Test> Ref<HYDevice> firstOf(const HYDeviceManager::Devices& devices, Test test) {
    const auto found = std::ranges::find_if(devices, [&](const auto& device) { return test(*device); });
    return found == devices.end() ? nullptr : *found;
}

// Of two that were given the same name one after the other, the one that is there.
Ref<HYDevice> deviceCalled(const QString& identifier, const HYDeviceManager::Devices& devices) {
    if (identifier.isEmpty()) return nullptr;
    const auto isCalled = [&](const HYDevice& device) { return device.deviceIdentifier() == identifier; };
    const auto present =
        firstOf(devices, [&](const HYDevice& device) { return device.connected() && isCalled(device); });
    return present ? present : firstOf(devices, isCalled);
}

// The sound server numbers microphones of one model in the order in which they come, so their sockets tell who is who.
Ref<HYDevice> deviceAt(const QString& place, const QString& identifier, const HYDeviceManager::Devices& devices) {
    static const QRegularExpression number(QStringLiteral("\\.\\d+$"));
    const auto model = [](QString numbered) { return numbered.remove(number); };
    if (place.isEmpty()) return nullptr;
    return firstOf(devices, [&](const HYDevice& device) {
        return device.captureDevice()->place() == place && model(device.deviceIdentifier()) == model(identifier);
    });
}

// Two NDI senders may have one name, and who is found first has it alone. The address in the title tells who is who,
// but for the port, which is another one each time. A sender that was started anew is listed with both for a while.
Ref<HYDevice> feedAt(const QString& title, HYDeviceManager::Devices devices) {
    const auto address = [](const QString& whole) { return whole.left(whole.lastIndexOf(u':')); };
    devices.removeIf([&](const auto& device) {
        return title.isEmpty() || !device->connected() || device->modelIdentifier() != NDIModelIdentifier ||
               address(device->name()) != address(title);
    });
    const auto same = firstOf(devices, [&](const HYDevice& device) { return device.name() == title; });
    return same ? same : devices.value(0);
}

// The devices that older shows may know by this identifier: what was in that socket, or bears that number.
HYDeviceManager::Devices devicesOnceCalled(const QString& identifier, HYDeviceManager::Devices devices) {
    devices.removeIf([&](const auto& device) {
        return identifier.isEmpty() || device->captureDevice()->otherIdentifier() != identifier;
    });
    return devices;
}

// The entry of a device that comes. What was in the same socket before may be another camera, and has its own entry.
Ref<HYDevice> deviceThatReturns(const NMMCaptureDevice& device, const HYDeviceManager::Devices& devices) {
    const QString own = device.deviceIdentifier, other = device.otherIdentifier;
    if (auto known = deviceAt(device.place, own, devices)) return known;
    // Cameras that bear one serial number are told apart by their sockets, also when the first of them is back alone.
    const auto isTwin = [&](const HYDevice& known) {
        return !known.connected() && known.deviceIdentifier() == other &&
               known.captureDevice()->otherIdentifier() == own;
    };
    if (auto twin = other.isEmpty() ? nullptr : firstOf(devices, isTwin)) return twin;
    if (auto known = deviceCalled(own, devices)) return known;
    const auto known = deviceCalled(other, devices);
    return known && !known->connected() ? known : nullptr;
}

// DeckLink cards come through their own discovery; which of the maker's devices are plain cameras says the online list.
bool shouldIgnoreDevice(const NMMCaptureDevice& device) {
    const QString name = device.displayName;
    if (device.deviceType() != HYDeviceType::System || !name.contains(u"Blackmagic")) return false;
    for (const QVariant& entry :
         NMOnlineDefaults::sharedOnlineDefaults().arrayForKey("BlackMagicDesignAVFoundationWhiteList"))
        if (const auto allowed = stringValue(entry); allowed && name.contains(*allowed)) return false;
    velaLog(LogDevices, 3, QStringLiteral("Ignoring %1").arg(device.description()));
    return true;
}

const bool provided = LaunchSteps::provide("DeviceManager", [] {
    HYDeviceManager::sharedDeviceManager();
    static const auto& counting =
        *new Token(NotificationCenter::shared().observe(ApplicationLaunchNotification, [](Notification& launch) {
            const auto& manager = HYDeviceManager::sharedDeviceManager();
            launch.userInfo.insert("VideoDevices", manager.videoDevices().size());
            launch.userInfo.insert("AudioDevices", manager.audioDevices().size());
        }));
    Q_UNUSED(counting);
});

} // namespace

HYDeviceManager& HYDeviceManager::sharedDeviceManager() {
    return *SharedBackEnd<HYDeviceManager>::get([] { return make<HYDeviceManager>(); });
}

void HYDeviceManager::setSharedDeviceManager(Ref<HYDeviceManager> manager) {
    SharedBackEnd<HYDeviceManager>::set(std::move(manager));
}

void HYDeviceManager::setup() {
    sizeObservation_ = NotificationCenter::shared().observe(
        this, HYDocumentVideoSizeDidChangeNotification, nullptr, [this](Notification& change) {
            const auto show = std::dynamic_pointer_cast<Show>(change.sender);
            if (!show) return;
            for (const auto& device : devices()) device->followSizeOf(*show);
        });
    for (const QString& name : discoveryNames_)
        if (auto made = DeviceDiscoveries::shared().make(name, weakOf(this))) discoveries_.append(std::move(made));
}

bool HYDeviceManager::areDeviceListsInitialized() const {
    return std::ranges::all_of(discoveries_, &DeviceDiscovery::isInitilized);
}

HYDeviceManager& HYDeviceManager::waitForDeviceLists() {
    static const double giveUpAt = hostSeconds() + 10;
    while (!areDeviceListsInitialized() && hostSeconds() < giveUpAt)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return *this;
}

// ---- Finding

HYDeviceManager::Devices HYDeviceManager::videoDevicesWithType(HYDeviceType type) const {
    Devices found = devices();
    found.removeIf([type](const auto& device) {
        return !device->isVideoDevice() || (type != HYDeviceType::Any && device->type() != type);
    });
    return found;
}

HYDeviceManager::Devices HYDeviceManager::audioDevices() const {
    Devices found = devices();
    found.removeIf([](const auto& device) { return !device->isAudioDevice(); });
    return found;
}

HYDeviceManager::Devices HYDeviceManager::free(Devices devices, const Show* show) const {
    devices.removeIf([show](const auto& device) {
        return !device->connected() || SoundCaptureDevice::isMonitor({.uid = device->deviceIdentifier()}) ||
               isOwnFeed(*device->captureDevice(), show);
    });
    return devices;
}

Ref<HYDevice> HYDeviceManager::deviceWithIdentifier(const QString& identifier) const {
    if (auto found = deviceCalled(identifier, devices)) return found;
    const Devices candidates = devicesOnceCalled(identifier, devices);
    return candidates.size() == 1 ? candidates.first() : nullptr; // of several it may be any
}

Ref<HYDevice> HYDeviceManager::deviceForCaptureDevice(const Ref<NMMCaptureDevice>& wrapped) const {
    return firstOf(devices, [&](const HYDevice& device) { return device.captureDevice() == wrapped; });
}

Ref<HYDevice> HYDeviceManager::videoDeviceForName(const QString& name) const {
    return firstOf(videoDevices(), [&](const HYDevice& device) { return device.name() == name; });
}

Ref<HYDevice> HYDeviceManager::audioDeviceForName(const QString& name) const {
    return firstOf(audioDevices(), [&](const HYDevice& device) { return device.name() == name; });
}

Ref<HYDevice> HYDeviceManager::deviceWithProperties(const QVariantMap& properties) {
    const QString identifier =
        stringValue(properties.value("deviceIdentifier", properties.value("uniqueID"))).value_or(QString());
    const QString model = stringValue(properties.value("modelUniqueID")).value_or(QString());
    if (identifier.isEmpty() && model.isEmpty()) return nullptr;
    const auto find = [&] {
        if (auto known = deviceAt(stringValue(properties.value("place")).value_or(QString()), identifier, devices))
            return known;
        const QString title = stringValue(properties.value("name")).value_or(QString());
        if (auto known = model == NDIModelIdentifier ? feedAt(title, devices) : nullptr) return known;
        if (!identifier.isEmpty()) return deviceWithIdentifier(identifier);
        return firstOf(devices, [&](const HYDevice& device) { return device.modelIdentifier() == model; });
    };
    if (auto known = find()) return known; // without waiting for one that is just coming

    std::lock_guard lock(mutex_);
    if (auto known = find()) return known;
    const auto offline = make<HYTemplateCaptureDevice>(properties);
    offline->deviceIdentifier = identifier;
    if (!devicesOnceCalled(identifier, devices).isEmpty()) offline->hasSerialNumber = false; // several bear it
    auto made = make<HYDevice>(offline);
    addDevice(made);
    return made;
}

Ref<HYDevice> HYDeviceManager::linkedDeviceWithMediaType(MediaType type, const Ref<HYDevice>& device) const {
    if (!device) return nullptr;
    const auto wrapped = device->captureDevice();
    if (wrapped->hasMediaType(type) || wrapped->hasMediaType(MediaType::Muxed)) return device;
    for (const QString& identifier : wrapped->linkedDeviceIdentifiersWithMediaType(type))
        if (auto linked = deviceWithIdentifier(identifier)) return linked;
    return nullptr;
}

QString HYDeviceManager::uniqueNameForDevice(const Ref<HYDevice>& device) const {
    const QString name = device->name, identifier = device->deviceIdentifier();
    const auto isNamesake = [&](const HYDevice& other) { return &other != device.get() && other.name() == name; };
    const bool amongVideo = device->isVideoDevice() && firstOf(videoDevices(), isNamesake);
    if (!amongVideo && !(device->isAudioDevice() && firstOf(audioDevices(), isNamesake))) return name;
    if (!identifier.isEmpty()) return QStringLiteral("%1 (%2)").arg(name, identifier);
    const QString number = QString::number(devices.indexOf(device) + 1).rightJustified(6, '0');
    return (amongVideo ? QStringLiteral("%1 – (%2)") : QStringLiteral("%1 (%2)")).arg(name, number);
}

// ---- Coming and going

void HYDeviceManager::addCaptureDevice(const Ref<NMMCaptureDevice>& device) {
    if (shouldIgnoreDevice(*device)) return;
    std::lock_guard lock(mutex_);
    if (const auto known = deviceThatReturns(*device, devices)) {
        // A device that is reported twice goes first, so that its sources begin anew.
        if (known->connected()) known->updateCaptureDevice(make<HYTemplateCaptureDevice>(*known->captureDevice()));
        known->updateCaptureDevice(device);
    } else {
        addDevice(make<HYDevice>(device));
    }
    announce(HYDeviceManagerDidAddDeviceNotification, device);
}

void HYDeviceManager::removeCaptureDevice(const Ref<NMMCaptureDevice>& device) {
    if (shouldIgnoreDevice(*device)) return;
    std::lock_guard lock(mutex_);
    if (const auto known = deviceForCaptureDevice(device))
        known->updateCaptureDevice(make<HYTemplateCaptureDevice>(*device));
    announce(HYDeviceManagerDidRemoveDeviceNotification, device);
}

void HYDeviceManager::addDevice(const Ref<HYDevice>& device) {
    devices.append(device);
    NMDiagnostics::setCustomValue(propertyListRepresentation(), HYDiagnosticsKeyDevices);
}

void HYDeviceManager::announce(const QString& notification, const Ref<NMMCaptureDevice>& device) {
    Queue::main().async([weak = weakOf(this), notification, device] {
        if (const auto self = weak.lock())
            NotificationCenter::shared().post(notification, self.get(),
                                              {{HYDeviceManagerDeviceKey, toVariant(device)}});
    });
}

QVariantList HYDeviceManager::propertyListRepresentation() const {
    QVariantList records;
    for (const auto& device : videoDevices() + audioDevices()) records.append(device->dictionaryRepresentation());
    return records;
}

} // namespace vela
