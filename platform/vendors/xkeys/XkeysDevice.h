#pragma once

#include "platform/vendors/xkeys/XkeysProduct.h"

#include <functional>

namespace vela {

// One attached panel: it turns reports into keys, and lights into reports. Main thread.
class XkeysDevice {
public:
    enum LED { Blue, Red };
    static constexpr int writeLength = 35;
    // Sends an output report of `writeLength` bytes, without waiting for the panel.
    using Writer = std::function<void(const QByteArray& report)>;
    using KeyHandler = std::function<void(int buttonNumber, bool isDown)>;

    XkeysDevice(QString identifier, QString name, int productID, Writer writer);

    const QString identifier; // the same when it is plugged in again
    const QString name;
    const XkeysProduct product;

    // Replaces the one before.
    void onAnyControlValueChangePerform(KeyHandler handler) { handler_ = std::move(handler); }
    // Nothing is sent for a light that is so already, or that the panel doesn't have.
    void setLED(int buttonNumber, LED led, bool isOn);
    // Filled up with zeros.
    void writeGenericOutput(const QByteArray& report);

    // For the back end: an input report.
    void receive(const QByteArray& report);

private:
    const Writer writer_;
    KeyHandler handler_;
    QByteArray keys_;
    QHash<int, bool> lights_;
};

} // namespace vela
