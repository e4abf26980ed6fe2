#include "app/kinds/camera/HYCameraExtensionOutputDestination.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"

namespace vela {

class HYVirtualCameraSettingsViewController : public ViewController {
    QWidget* loadView() override {
        const auto settings = std::static_pointer_cast<HYVirtualCameraSettings>(representedObject());
        Form form(this);
        form.value("Camera:", "cameraName")
            .note("Most programs see it only through the driver v4l2loopback, under the name that was given to that.")
            .shownIf("isExtensionInstalled");
        addVideoChooser(form, *settings);
        addAudioChooser(form, *settings);
        addShowOptions(form);
        form.help(helpButton("HYHTOutputDestinationsVirtualCamera"));
        return form.view();
    }
};

static const bool added = addView<HYVirtualCameraSettings, HYVirtualCameraSettingsViewController>();

} // namespace vela
