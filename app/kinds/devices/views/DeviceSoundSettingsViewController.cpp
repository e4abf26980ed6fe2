#include "app/kinds/devices/views/DeviceSoundSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/core/show/Show.h"
#include "app/kinds/devices/sources/HYDeviceAudioSource.h"
#include "platform/ui/Views.h"

#include <QLabel>

namespace vela {

static const bool added =
    addView<NMMCaptureDevice, DeviceSoundSettingsViewController>(deviceSettingsRole(MediaType::Audio));

Ref<ViewController> settingsOfDevice(const Ref<HYDevice>& device, const Ref<Show>& show, MediaType type) {
    const auto wrapped = device->captureDevice();
    const auto other = show && !wrapped->saveSettings().isEmpty() ? device->showOnAirOutside(*show) : nullptr;
    if (other) {
        const auto information = make<HYUserInfoViewController>();
        // Each show has wishes of its own for a feed.
        const QString advice = wrapped->isFeed() ? "It can be set here when that is over." : "Set it there.";
        information->labelString =
            QStringLiteral("“%1” is on air with this device. %2").arg(other->displayName(), advice);
        return information;
    }
    device->prepareFor(show);
    return viewFor(wrapped, deviceSettingsRole(type));
}

QWidget* DeviceSoundSettingsViewController::loadView() {
    Form form(this);
    const auto format = std::static_pointer_cast<NMMCaptureDevice>(representedObject())->audioDescription();
    if (format.sampleRate > 0)
        form.row(
            "Sample Rate:",
            new QLabel(HYMovieUtilities::sharedUtilities().displayValueForAudioSampleRate(format.sampleRate) + " Hz"));
    return form.view();
}

QWidget* SourceSoundSettingsViewController::loadView() {
    const auto ofDevice = settingsOfDevice(source_->audioDevice, source_->show(), MediaType::Audio);
    Form form(this);
    if (ofDevice) form.child(ofDevice);
    form.bindTo(source_);
    form.check("Delay the sound", "delayActive").toolTip("To bring it in time with a picture that comes late");
    form.slider("Delay:", "delayTime", 0, InputDelay::longest)
        .addNumber("delayTime", 0, InputDelay::longest, "0.000")
        .addUnit("s")
        .enabledIf("delayActive")
        .setMinimumWidth(340);
    return form.view();
}

} // namespace vela
