#pragma once

#include "accounts/NMWebServiceProvider.h"
#include "ui/ViewController.h"

#include <QUrl>

namespace vela {

class NMNetworkService;
class WebPage;

// Gets the authorization code of a sign-in.
using NMSafariAuthenticationDelegate = std::function<void(const QString& authCode)>;

// None unless the address is the service's registered redirect address, with the state of a pending sign-in if there is
// one. Then its code, which may be empty.
std::optional<QString> codeOfRedirect(const QUrl& address, NMWebServiceProvider provider);

// Signs in on a service's page inside the application, in place of the user's browser. The page keeps no cookies.
class NMSafariViewController : public ViewController {
public:
    explicit NMSafariViewController(const QUrl& url);
    ~NMSafariViewController() override;

    // Set by whoever presents it. The second is called after a code was handed over, and for Cancel.
    NMSafariAuthenticationDelegate delegate;
    std::function<void()> dismiss;
    NMWebServiceProvider accountServiceType = NMWebServiceProvider::notDefined;

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;

private:
    bool mayFollowRedirect(const QUrl& address);

    const QUrl url_;
    const Ref<NMNetworkService> errorServiceHandler_;
    std::unique_ptr<WebPage> page_;
};

} // namespace vela
