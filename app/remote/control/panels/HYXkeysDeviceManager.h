#pragma once

#include "app/remote/control/panels/HYXkeysDevice.h"

namespace vela {

// The X-keys panels that were plugged in since the application began. One that comes back is the object that it was.
// Main thread.
class HYXkeysDeviceManager : public Object {
public:
    // The first call begins to look for them.
    static HYXkeysDeviceManager& shared();

    const QList<Ref<HYXkeysDevice>>& devices() const { return devices_; }
    // The names of those that are plugged in, but which the user has no permission to use.
    Property<QStringList> refusedPanels{this, "refusedPanels"};

protected:
    void setup() override;

private:
    Ref<HYXkeysDevice> find(const QString& identifier) const;
    void attach(const std::shared_ptr<XkeysDevice>& attached);
    void detach(const std::shared_ptr<XkeysDevice>& detached);

    QList<Ref<HYXkeysDevice>> devices_;
};

// Posted with the manager as sender, and the panel under "device".
inline const QString HYXkeysDeviceManagerDidAddDevice = QStringLiteral("HYXkeysDeviceManagerDidAddDevice");
inline const QString HYXkeysDeviceManagerDidRemoveDevice = QStringLiteral("HYXkeysDeviceManagerDidRemoveDevice");

} // namespace vela
