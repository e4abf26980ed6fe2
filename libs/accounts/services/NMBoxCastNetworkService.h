#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of BoxCast accounts. A token is replaced only by signing in again.
class NMBoxCastNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void checkHasTokenExpired(TokenCheckCompletion completion) override;
    void refreshAccountData() override;

    // Whether the account has the add-on; the user is told when it has not. No verdict when there was no JSON to read.
    void checkHasAccountStaticRTMPFeature(std::function<void(std::optional<bool> isEnabled)> completion);

private:
    bool handleRecordError(const JsonAnswer& answer);
    bool takeFeatures(const JsonAnswer& answer);
};

} // namespace vela
