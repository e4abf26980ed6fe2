#include "app/remote/control/panels/HYXkeysDeviceSetup.h"

#include "app/remote/control/panels/HYXkeysDevice.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceWebViewInteractor.h"

namespace vela {

Ref<HYXkeysDevice> HYXkeysDeviceSetup::panel() const {
    return std::dynamic_pointer_cast<HYXkeysDevice>(drivenDevice());
}

bool HYXkeysDeviceSetup::triggerButtonAt(qint64 x, qint64 y) {
    const Ref<HYRemoteSurface> surface = remoteSurface;
    const auto button = surface ? surface->buttonAt(x, y) : std::nullopt;
    if (!button) return false;
    QDeadlineTimer& quiet = debounce_[{button->x, button->y}];
    if (!quiet.hasExpired()) return true;
    quiet.setRemainingTime(std::chrono::milliseconds(100), Qt::PreciseTimer);
    if (const auto interactor = surface->interactor()) interactor->pressButtonAt(x, y);
    return true;
}

void HYXkeysDeviceSetup::didLoadButtons(const QList<HYRemoteSurface::Button>&) {
    if (const auto device = panel()) device->initialize();
}

void HYXkeysDeviceSetup::didRemoveButton(const HYRemoteSurface::Button& button) {
    if (const auto device = panel()) device->setLEDsInArea(button, HYLiveState::Off);
}

void HYXkeysDeviceSetup::didChangeButton(const HYRemoteSurface::Button& button) {
    if (const auto device = panel()) device->updateButton(button);
}

} // namespace vela
