#include "app/kinds/calls/HYWebRTCOutputDestination.h"
#include "app/kinds/calls/views/CallRows.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Views.h"

namespace vela {

class HYWebRTCOutputSettingsViewController : public ViewController {
public:
    HYWebRTCOutputSettingsViewController() {
        addAction("copyLink:", [this](const ActionSender&) { copyLink(*representedObject()); });
        addAction("renewLink:", [this](const ActionSender&) { renewLink(*representedObject()); });
    }

private:
    QWidget* loadView() override {
        const auto settings = std::static_pointer_cast<HYWebRTCOutputSettings>(representedObject());
        Form form(this);
        addLinkRows(form);
        addCallStatus(form);
        addVideoChooser(form, *settings, true);
        addAudioChooser(form, *settings);
        addShowOptions(form);
        form.help(helpButton("HYHTOutputDestinationsWebRTC"));
        return form.view();
    }
};

static const bool added = addView<HYWebRTCOutputSettings, HYWebRTCOutputSettingsViewController>();

} // namespace vela
