#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/network/HYSRTSource.h"
#include "app/kinds/network/views/NetworkSourceSettings.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

namespace vela {

class HYSRTSourceSettingsViewController : public NetworkSourceSettings {
public:
    HYSRTSourceSettingsViewController() {
        addAction("copyURL:", [this](const ActionSender&) { copyToClipboard(source<HYSRTSource>()->url()); });
        addAction("reconnect:",
                  [this](const ActionSender&) { (void)source()->performAction(source()->availableActions().first()); });
    }

private:
    void addRows(Form& form) override {
        form.choice("Mode:", "srtConnectionMode", {"Caller", "Listener"});
        form.text("Host:", "srtHost").shownIf("isCaller");
        form.number("Port:", "srtPort", 1, 65535);
        form.number("Latency:", "srtLatency", 20, 8000, "ms");
        form.text("Stream ID:", "srtStreamID");
        form.text("Passphrase:", "passphrase").control<QLineEdit>()->setEchoMode(QLineEdit::Password);
        form.button("Copy URL", "copyURL:").shownIf("!isCaller").toolTip("The address to give to the sender.");
        form.button("Connect", "reconnect:").shownIf("isCaller");
        form.button("Listen", "reconnect:").shownIf("!isCaller");
    }
};

static const bool added = addView<HYSRTSource, HYSRTSourceSettingsViewController>();

} // namespace vela
