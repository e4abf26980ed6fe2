#include "app/remote/views/HYPrefsRemoteControlPasswordPopover.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "platform/ui/Desktop.h"

namespace vela {

HYPrefsRemoteControlPasswordPopover::HYPrefsRemoteControlPasswordPopover() {
    addAction("copyToClipboard:", [this](const ActionSender&) { copyToClipboard(); });
}

// The digest opens the server just as the password does, so it isn't shown.
QWidget* HYPrefsRemoteControlPasswordPopover::loadView() {
    Form form(this);
    form.bindTo(refOf(&HYHTTPSecurityProvider::shared()));
    form.wide(wrappingLabel("Clients may send the SHA-256 digest of the password in its place, as the header "
                            "X-VelaCast-Password-SHA256 or the parameter pwSHA256.",
                            Font::Text, Tone::Primary));
    form.wide(wrappingLabel("No password is set.")).shownIf("!hasPassword");
    form.button("Copy to Clipboard", "copyToClipboard:").enabledIf("hasPassword");
    QWidget* view = form.view();
    view->setFixedWidth(340);
    return view;
}

void HYPrefsRemoteControlPasswordPopover::copyToClipboard() {
    const QString digest = HYHTTPSecurityProvider::shared().hashedPassword();
    if (digest.isEmpty()) return;
    vela::copyToClipboard(digest);
    view()->window()->close();
}

} // namespace vela
