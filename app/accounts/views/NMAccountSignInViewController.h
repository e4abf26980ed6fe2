#pragma once

#include "app/accounts/views/SignInSheet.h"

#include <QUrl>

namespace vela {

class PendingSignIn;

// Sends the user to the service's page in the browser, and hands the code that comes back to the account's service.
class NMAccountSignInViewController : public SignInSheet {
public:
    using SignInSheet::SignInSheet;

protected:
    void prepare() override;
    void signInButtonClicked() override;
    void didEnd() override { signIn_.reset(); }

private:
    void showSignInTexts();
    void authenticationProcessFinishedWith(const QString& authCode);

    Ref<PendingSignIn> signIn_;
    QUrl accountSignInURL_;
};

} // namespace vela
