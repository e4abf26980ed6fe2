#pragma once

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/testproviders/LocalProvider.h"
#include "platform/net/HttpHeaders.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

// The library as the application starts it, with all twelve services, no account, and servers on loopback. A test fails
// when a secret gets into the library's log or into an error for the user.
class AccountsTest : public ::testing::Test {
protected:
    using enum NMWebServiceProvider;
    using Reply = LocalProvider::Reply;

    AccountsTest();
    ~AccountsTest() override;

    // Starts it when first asked, and enters it into "WebServices.json": only then is the service set up.
    LocalProvider& server(NMWebServiceProvider provider);
    // Not signed in, not managed.
    Ref<NMAccount> newAccount(NMWebServiceProvider provider);
    // What a browser does with the address: follows redirects, while the main thread goes on. Answers the last status.
    static int visit(const QUrl& url, const HttpHeaders& headers = {});
    // Through the pending sign-in and the browser, up to the code's being handed to the service. For Twitter, the
    // PIN's.
    void authorize(const Ref<NMAccount>& account, bool inLoginFlow = true);
    // A whole sign-in of `server(provider).user()`. Null, and a failure, when no account comes of it.
    Ref<NMAccount> signIn(NMWebServiceProvider provider);
    // Forgets all that is in memory and loads what is stored, which begins the token checks.
    void restart();
    // Until the library has no answer to wait for, and has done what follows from those it got.
    void settle();

    // Forgets errors and counts, posts what the application posts every hour, and settles.
    void checkHourly();

    // The user infos of NMAccountErrorNotification, and the log, so far.
    QList<QVariantMap> errors() const;
    QString log() const;
    // How often it was posted; counted are the one for all accounts and each service's own.
    int count(const QString& notification) const;
    // Forgets errors and counts.
    void clearNotifications();

    NMAccountManager& manager = NMAccountManager::shared();

private:
    struct Host;
    void writeSettings();
    void authorizeWithPin(const Ref<NMAccount>& account);

    const std::shared_ptr<Host> host_;
    std::map<NMWebServiceProvider, std::unique_ptr<LocalProvider>> servers_;
    std::vector<Token> observations_;
};

} // namespace vela::testing
