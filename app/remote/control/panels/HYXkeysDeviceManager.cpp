#include "app/remote/control/panels/HYXkeysDeviceManager.h"

#include "app/base/shell/LaunchSteps.h"
#include "platform/object/NotificationCenter.h"
#include "platform/vendors/xkeys/XkeysServer.h"

namespace vela {

namespace {

// No key is left lit when the application has gone.
void quit() {
    for (const auto& device : HYXkeysDeviceManager::shared().devices()) device->cleanUp();
    XkeysServer::shared().close();
}

const bool provided = LaunchSteps::provide("XkeysDevices", [] { HYXkeysDeviceManager::shared(); }) &&
                      LaunchSteps::provide("PanelLights", quit);

} // namespace

HYXkeysDeviceManager& HYXkeysDeviceManager::shared() {
    static const auto& manager = *new Ref<HYXkeysDeviceManager>(make<HYXkeysDeviceManager>());
    return *manager;
}

void HYXkeysDeviceManager::setup() {
    XkeysServer& server = XkeysServer::shared();
    server.onDeviceAttach = [this](const auto& device) { attach(device); };
    server.onDeviceDetach = [this](const auto& device) { detach(device); };
    server.onRefusalsChange = [this](const QStringList& names) { refusedPanels = names; };
    server.open();
}

Ref<HYXkeysDevice> HYXkeysDeviceManager::find(const QString& identifier) const {
    const auto found = std::ranges::find_if(devices_, [&](auto& device) { return device->identifier() == identifier; });
    return found == devices_.end() ? nullptr : *found;
}

void HYXkeysDeviceManager::attach(const std::shared_ptr<XkeysDevice>& attached) {
    auto device = find(attached->identifier);
    if (!device) devices_.append(device = make<HYXkeysDevice>());
    device->setXkeysDevice(attached);
    NotificationCenter::shared().post(HYXkeysDeviceManagerDidAddDevice, this, {{"device", toVariant(device)}});
}

void HYXkeysDeviceManager::detach(const std::shared_ptr<XkeysDevice>& detached) {
    const auto device = find(detached->identifier);
    if (!device) return;
    device->setXkeysDevice(nullptr);
    NotificationCenter::shared().post(HYXkeysDeviceManagerDidRemoveDevice, this, {{"device", toVariant(device)}});
}

} // namespace vela
