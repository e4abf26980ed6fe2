#pragma once

#include "libs/accounts/AccountDelegates.h"
#include "libs/accounts/NMAccountLog.h"

namespace vela {

// The application as the accounts library sees it: its name, its help, its log and its registrations with the web
// services. Those are the user's own, and stay as they were at launch. Safe from any thread.
class AccountsHost : public NMAccountWebServiceCredentialsProviderProtocol,
                     public NMAccountAppIdentifyingProtocol,
                     public NMAccountOnlineHelpProvider,
                     public NMAccountLogReceiver {
public:
    static const Ref<AccountsHost>& shared();
    AccountsHost();

    // Starts the library, which loads the accounts.
    static void setupAccountsFramework();

    QList<NMWebServiceClientCredentials> webServiceClientCredentials() const override { return credentials_; }
    QString appName() const override;
    QString bundleIdentifier() const override;
    void provideOnlineHelpFor(NMWebServiceProvider provider) override;
    void receivedWithLogMessage(const QString& message) override;

    // Null while Facebook is not set up. The second is a secret.
    QString facebookAppClientId() const;
    QString facebookAppAccessToken() const;

private:
    NMWebServiceClientCredentials facebookCredentials() const;

    const QList<NMWebServiceClientCredentials> credentials_;
};

} // namespace vela
