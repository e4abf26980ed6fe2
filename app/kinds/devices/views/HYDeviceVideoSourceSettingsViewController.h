#pragma once

#include "app/kinds/devices/views/HYDeviceAudioSourceSettingsViewController.h"

namespace vela {

// Adds the video device, its own settings and the positions of a camera that can be steered.
class HYDeviceVideoSourceSettingsViewController : public HYDeviceAudioSourceSettingsViewController {
public:
    HYDeviceVideoSourceSettingsViewController();
    void updateView() override;

protected:
    void addVideoRows(Form& form) override;
    void viewDidLoad() override;
    virtual QString videoLabel() const { return QStringLiteral("Video:"); }
    // Gives the source's key what was chosen in a menu of devices.
    void changeVideoDevice(const ActionSender& choice, const QString& key);

private:
    DeviceRow video_;
    QWidget* ptzButton_ = nullptr;
};

} // namespace vela
