#include "app/remote/control/panels/HYRemoteDeviceSetup.h"

#include "app/core/show/Show.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"

namespace vela {

HYRemoteDeviceSetup::~HYRemoteDeviceSetup() {
    cleanUp();
}

void HYRemoteDeviceSetup::cleanUp() {
    if (subscribed_) std::exchange(subscribed_, nullptr)->removeSubscriber(this);
    removeOurselfsAsDelegateFromRemoteDevice();
}

void HYRemoteDeviceSetup::bindSurface() {
    const Ref<HYRemoteSurface> surface = remoteSurface;
    if (surface != subscribed_) cleanUp();
    remoteSurfaceIdentifier = surface ? surface->identifier : QString();
    if (surface && !std::exchange(subscribed_, surface)) surface->addSubscriber(refOf(this));
    updateRemoteDeviceDelegate();
}

void HYRemoteDeviceSetup::bindDevice() {
    const Ref<HYRemoteDevice> device = remoteDevice;
    if (device != driven_) removeOurselfsAsDelegateFromRemoteDevice();
    if (!device) return;
    remoteDeviceIdentifier = device->identifier;
    remoteDeviceClassName = device->remoteDeviceClassName();
    remoteDeviceName = device->name();
    updateRemoteDeviceDelegate();
}

void HYRemoteDeviceSetup::updateRemoteDeviceDelegate() {
    const Ref<HYRemoteDevice> device = remoteDevice;
    if (!device || !subscribed_ || !device->delegate().expired()) return;
    driven_ = device;
    device->delegate = weakOf(this);
    device->initialize();
}

void HYRemoteDeviceSetup::removeOurselfsAsDelegateFromRemoteDevice() {
    const auto device = std::exchange(driven_, nullptr);
    if (!device) return;
    device->delegate = Weak<HYRemoteDeviceSetup>();
    device->cleanUp();
}

QString HYRemoteDeviceSetup::textOfStatus() const {
    const Ref<HYRemoteDevice> device = remoteDevice;
    if (!device || !device->isConnected()) return QStringLiteral("Not connected");
    const auto user = device->delegate().lock();
    const auto surfaces = user && user.get() != this ? user->remoteSurface->manager.lock() : nullptr;
    const auto other = surfaces ? surfaces->show() : nullptr;
    return other && remoteSurface() ? QStringLiteral("Used by “%1”").arg(other->displayName()) : "Connected";
}

Ref<HYRemoteDevice> HYRemoteDeviceSetup::drivenDevice() const {
    return driven_;
}

QList<HYRemoteSurface::Button> HYRemoteDeviceSetup::remoteSurfaceButtons() const {
    return subscribed_ ? subscribed_->buttons() : QList<HYRemoteSurface::Button>();
}

QVariantMap HYRemoteDeviceSetup::getDictionaryRepresentation() const {
    const auto text = [](const QString& value) { return value.isNull() ? QStringLiteral("") : value; };
    return {{"deviceIdentifier", text(remoteDeviceIdentifier)},
            {"deviceClass", text(remoteDeviceClassName)},
            {"deviceName", text(remoteDeviceName)},
            {"remoteControlSurfaceIdentifier", text(remoteSurfaceIdentifier)},
            {"remoteControlSurfaceName", text(remoteSurfaceName)}};
}

} // namespace vela
