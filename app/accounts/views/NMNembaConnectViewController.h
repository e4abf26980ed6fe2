#pragma once

#include "views/NMSafariViewController.h"

namespace vela {

class Popover;

// Signs in to Nemba Connect on its page in a popover. A window that the page opens goes with it.
class NMNembaConnectViewController : public ViewController {
public:
    NMNembaConnectViewController();
    ~NMNembaConnectViewController() override;

    // Set by whoever presents it; see NMSafariViewController.
    QUrl loginUrl;
    NMSafariAuthenticationDelegate delegate;
    std::function<void()> dismiss;
    bool isHelpButtonAvailable = false;

protected:
    QWidget* loadView() override;

private:
    void loginButtonClicked(QWidget* button);
    bool handleRedirect(const QUrl& address);
    void showCredentialsVerificationWindow(std::unique_ptr<WebPage> page);
    void closeLoginPopover();

    std::unique_ptr<WebPage> loginPage_, verificationPage_;
    Ref<Popover> loginPopover_;
};

} // namespace vela
