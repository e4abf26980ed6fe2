#pragma once

#include "app/remote/control/panels/HYRemoteDevice.h"
#include "app/remote/control/surfaces/HYRemoteSurface.h"
#include "platform/vendors/xkeys/XkeysDevice.h"

namespace vela {

// An X-keys panel as a copy of a surface: its key in column x and row y is that cell. The keys of a live button are
// red, those of one that is going off blue.
class HYXkeysDevice : public HYRemoteDevice {
public:
    static inline const QString ClassName = QStringLiteral("Xkeys");

    // Null while it is unplugged.
    void setXkeysDevice(const std::shared_ptr<XkeysDevice>& device);

    QString remoteDeviceClassName() const override { return ClassName; }
    Ref<HYRemoteDeviceSetup> makeRemoteDeviceSetup() const override;
    void initialize() override;
    void cleanUp() override;

    void updateButton(const HYRemoteSurface::Button& button) { setLEDsInArea(button, button.liveState); }
    void setLEDsInArea(const HYRemoteSurface::Button& area, HYLiveState state);

private:
    void forEachCell(const std::function<void(int x, int y)>& visit) const;
    void setLEDs(int x, int y, HYLiveState state);
    void keyWentDown(int buttonNumber);

    std::shared_ptr<XkeysDevice> xkeysDevice_;
};

} // namespace vela
