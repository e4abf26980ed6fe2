#include "app/remote/control/panels/HYRemoteDeviceSetupManager.h"

#include "app/core/show/Show.h"
#include "app/remote/control/panels/HYXkeysDeviceManager.h"
#include "app/remote/control/panels/HYXkeysDeviceSetup.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

using Manager = HYRemoteDeviceSetupManager;

static const bool added = addShowAttachment<Manager>();

void Manager::read(const QVariantMap& document) {
    stored_ = listValue(document.value("remoteDeviceSetups").toMap().value("deviceSetups")).value_or(QVariantList());
}

void Manager::activate() {
    const auto& panels = HYXkeysDeviceManager::shared();
    for (const auto& device : panels.devices()) checkRemoteDevice(device);
    for (const QVariant& stored : std::exchange(stored_, {})) restoreDeviceSetup(stored.toMap());
    isActive_ = true;
    tokens_.push_back(NotificationCenter::shared().observe(
        this, HYXkeysDeviceManagerDidAddDevice, &panels, [this](Notification& attached) {
            const auto device = fromVariant<Ref<HYRemoteDevice>>(attached.userInfo.value("device")).value_or(nullptr);
            if (!device) return;
            checkRemoteDevice(device);
            NotificationCenter::shared().post(HYRemoteDeviceSetupManagerDidAddDevice, this);
        }));
}

Ref<HYRemoteDeviceSetup> Manager::setupForDevice(const QString& identifier) const {
    const auto setups = remoteDeviceSetups();
    const auto found = std::ranges::find(setups, identifier, &HYRemoteDeviceSetup::remoteDeviceIdentifier);
    return found == setups.end() ? nullptr : *found;
}

void Manager::checkRemoteDevice(const Ref<HYRemoteDevice>& device) {
    const auto known = setupForDevice(device->identifier);
    const auto setup = known ? known : device->makeRemoteDeviceSetup();
    setup->remoteDevice = device;
    if (!known) add(setup);
}

void Manager::add(const Ref<HYRemoteDeviceSetup>& setup) {
    setup->show = show();
    remoteDeviceSetups.append(setup);
}

void Manager::restoreDeviceSetup(const QVariantMap& stored) {
    const auto device = stringValue(stored.value("deviceIdentifier")), kind = stringValue(stored.value("deviceClass"));
    const auto surface = stringValue(stored.value("remoteControlSurfaceIdentifier"));
    if (!device || !kind || !surface) return;
    auto setup = setupForDevice(*device);
    if (!setup) {
        if (*kind != HYXkeysDevice::ClassName) return;
        setup = make<HYXkeysDeviceSetup>();
        setup->remoteDeviceIdentifier = *device;
        setup->remoteDeviceClassName = *kind;
        setup->remoteDeviceName = stringValue(stored.value("deviceName")).value_or("<unknown>");
        add(setup);
    }
    const auto surfaces = show()->attachment<HYRemoteSurfaceManager>()->remoteSurfaces();
    if (const auto found = std::ranges::find(surfaces, *surface, &HYRemoteSurface::identifier); found != surfaces.end())
        setup->remoteSurface = *found;
    else
        setup->remoteSurfaceIdentifier = *surface;
}

void Manager::write(QVariantMap& document, bool) const {
    if (!isActive_) return;
    QVariantList setups;
    for (const auto& setup : remoteDeviceSetups())
        if (!setup->remoteSurfaceIdentifier.isEmpty()) setups.append(setup->getDictionaryRepresentation());
    document["remoteDeviceSetups"] = QVariantMap{{"deviceSetups", setups}};
}

QStringList Manager::usedKinds() const {
    QStringList kinds;
    for (const auto& setup : remoteDeviceSetups())
        if (setup->remoteDevice()) kinds.append("RemoteDevice_" + setup->remoteDeviceName().replace(' ', '_'));
    return kinds;
}

void Manager::cleanup() {
    tokens_.clear();
    for (const auto& setup : remoteDeviceSetups()) setup->cleanUp();
}

} // namespace vela
