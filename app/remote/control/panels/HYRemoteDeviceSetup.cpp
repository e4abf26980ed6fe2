#include "app/remote/control/panels/HYRemoteDeviceSetup.h"

namespace vela {

HYRemoteDeviceSetup::~HYRemoteDeviceSetup() {
    cleanUp();
}

void HYRemoteDeviceSetup::cleanUp() {
    subscribe(nullptr);
    updateRemoteDeviceDelegate();
}

void HYRemoteDeviceSetup::subscribe(const Ref<HYRemoteSurface>& surface) {
    if (surface == subscribed_) return;
    if (const auto former = std::exchange(subscribed_, surface)) former->removeSubscriber(this);
    if (surface) surface->addSubscriber(refOf(this));
}

void HYRemoteDeviceSetup::bindSurface() {
    const Ref<HYRemoteSurface> surface = remoteSurface;
    subscribe(surface);
    remoteSurfaceIdentifier = surface ? surface->identifier : QString();
    updateRemoteDeviceDelegate();
}

void HYRemoteDeviceSetup::bindDevice() {
    if (const Ref<HYRemoteDevice> device = remoteDevice) {
        remoteDeviceIdentifier = device->identifier;
        remoteDeviceClassName = device->remoteDeviceClassName();
        remoteDeviceName = device->name();
    }
    updateRemoteDeviceDelegate();
}

void HYRemoteDeviceSetup::updateRemoteDeviceDelegate() {
    const Ref<HYRemoteDevice> device = remoteDevice;
    if (!device || !subscribed_)
        name_ = nullptr;
    else if (!name_)
        name_ = std::make_unique<OutsideName>("panel " + device->identifier(), show.lock(),
                                              [this] { updateRemoteDeviceDelegate(); });
    const auto driven = name_ && name_->isOurs() ? device : nullptr;
    if (const auto former = std::exchange(driven_, driven); former && former != driven) {
        const auto delegate = former->delegate.lock();
        if (!delegate || delegate.get() == this) { // else another show has it by now
            former->delegate.reset();
            former->cleanUp();
        }
    }
    takenBy = name_ && !driven ? name_->nameOfHolder() : QString();
    if (!driven) return;
    driven->delegate = refOf(this);
    driven->initialize();
}

QString HYRemoteDeviceSetup::textOfStatus() const {
    const Ref<HYRemoteDevice> device = remoteDevice;
    if (!device || !device->isConnected()) return QStringLiteral("Not connected");
    return takenBy().isEmpty() ? QStringLiteral("Connected") : QStringLiteral("Used by “%1”").arg(takenBy());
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
