#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Zoom accounts. Every refresh renews the tokens, and every profile that arrives is followed by a new
// `zakToken`. A renewal saves the new tokens but leaves `isTokenValid` to its caller.
class NMZoomNetworkService : public NMNetworkService {
public:
    // The error is empty when all has gone well. May be empty itself.
    using Completion = std::function<void(const Error& error)>;
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override { retrieveUserData(inLoginFlow, {}); }
    // Sends nothing: the token always counts as expired.
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override;

    // The profile, then the token for meetings.
    void retrieveUserData(bool inLoginFlow, Completion completion);
    void retrieveZakToken(Completion completion);

protected:
    void renewAccessToken(RenewalCompletion done) override;

private:
    std::optional<HttpRequest> tokenRequest(const QString& body);
    void takeProfile(const JsonAnswer& answer, bool inLoginFlow);
};

} // namespace vela
