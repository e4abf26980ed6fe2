#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

struct NMScreen9WebAccount;

// The client of Quickchannel accounts. Its user data are the web accounts that the login reaches, of which the first is
// chosen while the user has not chosen another. A token has expired when that list is refused.
class NMScreen9NetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void refreshAccountData() override;

    // Copies its identity into the account; saves and posts nothing.
    void selectWebAccount(const NMScreen9WebAccount& webAccount);

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    QUrl tokenRequest(const QString& authorizationCode) const;
    QUrl refreshTokenRequest() const;
    void retrieveWebAccounts(bool inLoginFlow, bool mayRenew);
    void handleRefusedToken(const JsonAnswer& answer, bool inLoginFlow, bool mayRenew);
    bool takeWebAccounts(const QList<QVariantMap>& entries);
    void keepChoiceOfKnownUser();
    void handleResponseError(int statusCode);
};

} // namespace vela
