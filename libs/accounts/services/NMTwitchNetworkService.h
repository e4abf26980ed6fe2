#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Twitch accounts. A renewal saves the new tokens but leaves `isTokenValid` to its caller.
class NMTwitchNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override;

    // An authorised GET for the API. None when the service is not set up.
    std::optional<HttpRequest> urlUserRequestForTwitchWith(const QUrl& url, const QString& token) const;

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    std::optional<HttpRequest> ownRequest(const QUrl& url);
    QUrl refreshTokenUrl() const;
    void retrieveUserData(bool inLoginFlow, bool mayRenew);
    void renewAndRetrieveUserData(bool inLoginFlow);
    bool lacksPermission(const JsonAnswer& validation) const;
    void takeUsers(const QList<QVariantMap>& users, bool inLoginFlow);
};

} // namespace vela
