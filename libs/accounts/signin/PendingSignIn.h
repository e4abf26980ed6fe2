#pragma once

#include "libs/accounts/NMAccount.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

class HttpServer;

// The one sign-in that waits for the browser to come back. It accepts a single redirect: an
// NMAccountURLEventNotification for its account's service that has its state. When the redirect address is on this
// machine it listens there meanwhile. It ends with that redirect, with the next sign-in, and when it is dropped or
// cancelled. Main thread.
//
//     signIn_ = PendingSignIn::begin(account, [=](const QString& code) { … requestAccountAccessTokenWith(code, true);
//     }); if (signIn_) openURL(account->networkService()->loginUrl());
class PendingSignIn : public Object {
public:
    // The code is empty when the user has declined. The sign-in has ended by then.
    using Handler = std::function<void(const QString& code)>;

    // An error, with a text for the user, when the port is in use: the browser must then not be opened.
    static Result<Ref<PendingSignIn>> begin(const Ref<NMAccount>& account, Handler handler);
    // What the service is sent and has to send back; empty while none is pending. From any thread.
    static QString state();

    bool isPending() const { return bool(handler_); }
    void cancel();
    const Ref<NMAccount>& account() const { return account_; }

    PendingSignIn(Ref<NMAccount> account, Handler handler);
    ~PendingSignIn() override;

private:
    Result<void> listen(const QUrl& address);
    void take(Notification& event);

    const Ref<NMAccount> account_;
    const QString state_;
    Handler handler_;
    Token redirects_;
    std::shared_ptr<HttpServer> server_;
};

// What a user has to do before signing in to that service, when `NMAccount::isServiceSetUp` is false; with what is
// wrong with the file, if anything is.
QString setUpInstructions(NMWebServiceProvider provider);

} // namespace vela
