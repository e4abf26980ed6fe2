#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Instagram accounts. The first token is traded for a long-lived one, which renews itself.
class NMInstagramNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    // Always ends as the sign-in of a new account.
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void refreshAccountData() override;

    // Prints the list of the user's media to standard output.
    void getImages();

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    void exchangeForLongLivedToken();
    std::optional<HttpRequest> longLivedTokenRequest(const QString& path, const QString& grantType);
    bool takeAccessToken(const JsonAnswer& answer);
    std::optional<HttpRequest> userRequest(const QString& rest);
};

} // namespace vela
