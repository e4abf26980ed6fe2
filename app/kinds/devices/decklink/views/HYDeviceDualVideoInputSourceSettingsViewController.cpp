#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/decklink/HYDeviceDualVideoInputSource.h"
#include "app/kinds/devices/views/HYDeviceVideoSourceSettingsViewController.h"
#include "platform/ui/Button.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

// Adds the fill to the settings of a device's source, whose video device is the key.
class HYDeviceDualVideoInputSourceSettingsViewController : public HYDeviceVideoSourceSettingsViewController {
public:
    HYDeviceDualVideoInputSourceSettingsViewController() {
        addAction("changeSecondVideoDevice:",
                  [this](const ActionSender& choice) { changeVideoDevice(choice, fillKey); });
        addAction("showSecondVideoDeviceSettings:",
                  [this](const ActionSender&) { showSettingsOfCamera(deviceForKey(fillKey), fill_.settings); });
    }

    void updateView() override {
        HYDeviceVideoSourceSettingsViewController::updateView();
        if (source() && fill_.menu)
            fillMenu(fill_, HYDeviceManager::sharedDeviceManager().videoDevices(), deviceForKey(fillKey),
                     "No Video Device");
    }

private:
    static constexpr const char* fillKey = "secondVideoDevice";

    QString videoLabel() const override { return QStringLiteral("Key:"); }

    void addVideoRows(Form& form) override {
        HYDeviceVideoSourceSettingsViewController::addVideoRows(form);
        fill_ = addDeviceRow(form, "Fill:", "changeSecondVideoDevice:", "showSecondVideoDeviceSettings:");
        form.check("Invert the key", "invertKeyMatte");
        form.check("Fill is not multiplied", "multipliesFill")
            .toolTip("For a fill that does not fade to black where the key is dark");
        form.value("Status:", "statusText");
    }

    void viewDidLoad() override {
        HYDeviceVideoSourceSettingsViewController::viewDidLoad();
        updateViewOnChange({fillKey});
    }

    DeviceRow fill_;
};

const bool added = addView<HYDeviceDualVideoInputSource, HYDeviceDualVideoInputSourceSettingsViewController>();

} // namespace

} // namespace vela
