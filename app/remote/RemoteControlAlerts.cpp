#include "app/remote/RemoteControlAlerts.h"

#include "app/base/shell/MenuEntries.h"
#include "app/core/document/HYDocumentController.h"
#include "app/remote/HYHTTPServer.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

namespace vela {

static const bool added = addApplicationAction("showRemoteControl:", [](const ActionSender&) {
    openRemoteControlForSender(HYDocumentController::sharedDocumentController().currentDocument());
});

void openRemoteControlForSender(const Ref<HYDocument>& document) {
    const auto open = [weak = Weak<HYDocument>(document)] {
        const auto show = weak.lock();
        HYHTTPServer& server = HYHTTPServer::shared();
        const QUrl page = show ? server.baseURLForDocument(*show, false) : server.baseURL();
        if (!page.isEmpty()) HYHTTPServer::openInBrowser(page);
    };
    if (HYHTTPServer::shared().isEnabled()) return open();
    Alert alert("Remote Control Not Enabled",
                "To remotely control velaCast, HTTP access needs to be allowed, which can be configured in the "
                "velaCast Preferences. Allow access and open remote control now?",
                {"Allow Access & Open", "Cancel"});
    alert.show([open](int answer) {
        if (answer != Alert::FirstButton) return;
        HYHTTPServer::shared().setEnabled(true);
        open();
    });
}

void showAutomationMissingHTTPAccessWarning() {
    Queue::main().async([] {
        Alert alert("HTTP Access Not Enabled",
                    "For Automation layers to work, HTTP access needs to be allowed, which can be configured in the "
                    "velaCast Preferences. Would you like to allow access to velaCast via HTTP now?",
                    {"Allow Access", "Later"});
        alert.setDefaultButtonIndex(0, 1);
        alert.beginSheet(nullptr, [](int response, bool) {
            if (response == Alert::FirstButton) HYHTTPServer::shared().setEnabled(true);
        });
    });
}

} // namespace vela
