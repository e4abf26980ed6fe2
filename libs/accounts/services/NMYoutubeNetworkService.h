#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of YouTube accounts. It knows no lifetimes: a token has expired when it is refused.
class NMYoutubeNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override;

    // An authorised GET for the Data API. With a quota user the address must have a query already. None when the
    // service is not set up, which is reported.
    std::optional<HttpRequest> userDataUrlRequestWith(const QUrl& url, const QString& authToken,
                                                      const QString& quotaUser = {});

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    std::optional<NMWebServiceClientCredentials> tokenCredentials();
    std::optional<HttpRequest> ownChannelRequest();
    bool takeAccessToken(const JsonAnswer& answer, const std::optional<Refusal>& refusal);
    void retrieveUserName(bool inLoginFlow, bool mayRenew);
    bool takeChannel(const QVariantMap& response);
};

} // namespace vela
