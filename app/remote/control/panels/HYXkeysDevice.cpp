#include "app/remote/control/panels/HYXkeysDevice.h"

#include "app/remote/control/panels/HYXkeysDeviceSetup.h"

namespace vela {

using Button = HYRemoteSurface::Button;

Ref<HYRemoteDeviceSetup> HYXkeysDevice::makeRemoteDeviceSetup() const {
    return make<HYXkeysDeviceSetup>();
}

void HYXkeysDevice::setXkeysDevice(const std::shared_ptr<XkeysDevice>& device) {
    xkeysDevice_ = device;
    if (device) {
        identifier = device->identifier;
        name = device->product.correctDeviceName.isEmpty() ? device->name : device->product.correctDeviceName;
    }
    initialize();
    isConnected = device != nullptr;
}

void HYXkeysDevice::initialize() {
    if (!xkeysDevice_) return;
    xkeysDevice_->onAnyControlValueChangePerform([weak = weakOf(this)](int buttonNumber, bool isDown) {
        if (const auto self = weak.lock(); self && isDown) self->keyWentDown(buttonNumber);
    });
    const auto setup = delegate.lock();
    const QList<Button> buttons = setup ? setup->remoteSurfaceButtons() : QList<Button>();
    forEachCell([&](int x, int y) { // each once, so that an output pin which stays on doesn't drop in between
        const auto button = std::ranges::find_if(buttons, [&](const Button& each) { return each.covers(x, y); });
        setLEDs(x, y, button == buttons.end() ? HYLiveState::Off : button->liveState);
    });
}

void HYXkeysDevice::cleanUp() {
    forEachCell([this](int x, int y) { setLEDs(x, y, HYLiveState::Off); });
    if (xkeysDevice_) xkeysDevice_->onAnyControlValueChangePerform({});
}

void HYXkeysDevice::keyWentDown(int buttonNumber) {
    const auto setup = delegate.lock();
    if (!setup || !xkeysDevice_) return;
    const XkeysProduct& product = xkeysDevice_->product;
    int x = buttonNumber / product.rows, y = buttonNumber % product.rows;
    if (product.isHD15Device) std::swap(x, y);
    if (x < product.columns && y < product.rows && !setup->triggerButtonAt(x, y)) setLEDs(x, y, HYLiveState::Off);
}

void HYXkeysDevice::forEachCell(const std::function<void(int x, int y)>& visit) const {
    if (!xkeysDevice_) return;
    for (int x = 0; x < xkeysDevice_->product.columns; ++x)
        for (int y = 0; y < xkeysDevice_->product.rows; ++y) visit(x, y);
}

// By the panel's cells, not the area's: that may be of any size.
void HYXkeysDevice::setLEDsInArea(const Button& area, HYLiveState state) {
    forEachCell([&](int x, int y) {
        if (area.covers(x, y)) setLEDs(x, y, state);
    });
}

void HYXkeysDevice::setLEDs(int x, int y, HYLiveState state) {
    const XkeysProduct& product = xkeysDevice_->product;
    const bool isRed = state == HYLiveState::Live, isBlue = state == HYLiveState::LiveShutdown;
    if (product.isHD15Device && y == 1 && x >= 2) {
        constexpr char setOutput = char(179), pin13 = 8, pin14 = 1;
        return xkeysDevice_->writeGenericOutput(QByteArray(1, setOutput) + (x == 2 ? pin13 : pin14) + char(isRed));
    }
    const int cell = y + x * product.rows;
    const int key = product.LEDmapping.isEmpty() ? cell : product.LEDmapping.value(cell, -1);
    xkeysDevice_->setLED(key, XkeysDevice::Red, isRed);
    xkeysDevice_->setLED(key, XkeysDevice::Blue, product.hasBlueLEDsOnly ? isRed : isBlue);
}

} // namespace vela
