#include "app/kinds/devices/views/DeviceSoundSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/sources/HYDeviceAudioSource.h"
#include "platform/ui/Views.h"

#include <QLabel>

namespace vela {

static const bool added =
    addView<NMMCaptureDevice, DeviceSoundSettingsViewController>(deviceSettingsRole(MediaType::Audio));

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
    const auto ofDevice = viewFor(source_->audioDevice()->captureDevice(), deviceSettingsRole(MediaType::Audio));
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
