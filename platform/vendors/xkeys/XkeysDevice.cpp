#include "platform/vendors/xkeys/XkeysDevice.h"

namespace vela {

XkeysDevice::XkeysDevice(QString identifier, QString name, int productID, Writer writer)
    : identifier(std::move(identifier)),
      name(std::move(name)),
      product(productIDToDimensionsMap().value(productID)),
      writer_(std::move(writer)),
      keys_(product.keyBytes, 0) {}

void XkeysDevice::setLED(int buttonNumber, LED led, bool isOn) {
    constexpr char setLight = char(181);
    const int keyCount = 8 * product.keyBytes;
    if (!product.hasLEDs || (led == Red && product.hasBlueLEDsOnly)) return;
    if (buttonNumber < 0 || buttonNumber >= keyCount) return;
    const int index = buttonNumber + (led == Red ? keyCount : 0);
    if (lights_.value(index, !isOn) == isOn) return;
    lights_[index] = isOn;
    writeGenericOutput(QByteArray(1, setLight) + char(index) + char(isOn));
}

void XkeysDevice::writeGenericOutput(const QByteArray& report) {
    writer_(report.leftJustified(writeLength, 0, true));
}

void XkeysDevice::receive(const QByteArray& report) {
    constexpr int head = 2, lastKindWithKeys = 3; // the head is the unit's number and the kind of report
    if (report.size() < head + product.keyBytes || quint8(report[1]) > lastKindWithKeys) return;
    const QByteArray now = report.mid(head, product.keyBytes), before = std::exchange(keys_, now);
    const KeyHandler handler = handler_; // it may replace itself
    for (int key = 0; handler && key < 8 * product.keyBytes; ++key) {
        const auto isDown = [key](const QByteArray& keys) { return bool(keys[key / 8] >> key % 8 & 1); };
        if (isDown(now) != isDown(before)) handler(key, isDown(now));
    }
}

} // namespace vela
