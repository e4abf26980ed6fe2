#include "app/kinds/devices/views/DeviceSoundSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/NMMCaptureDevice.h"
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
    addInputDelayRows(form);
    return form.view();
}

void addInputDelayRows(Form& form) {
    constexpr double longest = NMMCaptureDevice::delayTimeMax;
    form.check("Delay the sound", "delayActive").toolTip("To bring it in time with a picture that comes late");
    form.slider("Delay:", "delayTime", 0, longest)
        .addNumber("delayTime", 0, longest, "0.000")
        .addUnit("s")
        .enabledIf("delayActive")
        .setMinimumWidth(340);
}

} // namespace vela
