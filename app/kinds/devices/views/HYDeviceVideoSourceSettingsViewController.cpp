#include "app/kinds/devices/views/HYDeviceVideoSourceSettingsViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "app/kinds/devices/sources/HYFakeDeviceSource.h"
#include "app/kinds/devices/views/HYPTZSettingsViewController.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/ui/keyboard/KeyCodes.h"

namespace vela {

static const bool added = addView<HYDeviceVideoSource, HYDeviceVideoSourceSettingsViewController>() &&
                          addView<HYFakeDeviceSource, HYDeviceVideoSourceSettingsViewController>();

HYDeviceVideoSourceSettingsViewController::HYDeviceVideoSourceSettingsViewController() {
    addAction("changeVideoDevice:", [this](const ActionSender& choice) { changeVideoDevice(choice, "videoDevice"); });
    addAction("showVideoDeviceSettings:",
              [this](const ActionSender&) { showSettingsOfCamera(deviceForKey("videoDevice"), video_.settings); });
    addAction("showPTZSettings:", [this](const ActionSender&) {
        const auto positions = make<HYPTZSettingsViewController>();
        positions->representedObject = representedObject;
        togglePopup(positions, ptzButton_);
    });
}

void HYDeviceVideoSourceSettingsViewController::addVideoRows(Form& form) {
    video_ = addDeviceRow(form, videoLabel(), "changeVideoDevice:", "showVideoDeviceSettings:");
    video_.menu->setToolTip("With Alt held the sound follows.");
    ptzButton_ = form.button("PTZ Positions…", "showPTZSettings:").shownIf("hasPTZSupport").control();
}

void HYDeviceVideoSourceSettingsViewController::viewDidLoad() {
    HYDeviceAudioSourceSettingsViewController::viewDidLoad();
    updateViewOnChange({"videoDevice"});
}

void HYDeviceVideoSourceSettingsViewController::updateView() {
    if (!source()) return;
    if (video_.menu)
        fillMenu(video_, HYDeviceManager::sharedDeviceManager().videoDevices(), deviceForKey("videoDevice"),
                 "No Video Device");
    HYDeviceAudioSourceSettingsViewController::updateView();
}

void HYDeviceVideoSourceSettingsViewController::changeVideoDevice(const ActionSender& choice, const QString& key) {
    if (openNDISettings(choice)) return updateView();
    const auto device = fromVariant<Ref<HYDevice>>(choice.representedObject).value_or(nullptr);
    choose(key, device);
    if (KeyCodes::currentModifierFlags() & KeyCodes::Option)
        if (const auto sound =
                HYDeviceManager::sharedDeviceManager().linkedDeviceWithMediaType(MediaType::Audio, device))
            choose("audioDevice", sound);
    closeCurrentPopover();
}

} // namespace vela
