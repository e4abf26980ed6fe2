#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Periscope accounts. The user comes with the tokens. Once the account's `isUserLoggedInBrowser` is lost,
// no renewal helps: the same user has to sign in again, which mends the stored account.
class NMPeriscopeNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override;

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    std::optional<HttpRequest> tokenRequest(QVariantMap parameters);
    void takeUser(const QVariantMap& user);
    bool mendStoredAccount();
    void retrieveUserName(bool mayRenew);
    void renewAndRetrieveUserName();
    std::pair<std::optional<bool>, Error> judgeToken(JsonAnswer answer);
    int expiredError() const;
};

} // namespace vela
