#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of the maker's own accounts. A token is replaced only by a new sign-in, and never marked as not valid.
class NMNembaConnectNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    // Always ends as the sign-in of a new account.
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    void requestAccountUserData(bool inLoginFlow) override;
    void refreshAccountData() override { requestAccountUserData(false); }

private:
    QUrl usernameUrl() const;
    std::optional<HttpRequest> identified(HttpRequest request);
};

} // namespace vela
