#pragma once

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

// The client of Vimeo accounts. The user comes with the token, which is never checked or renewed.
class NMVimeoNetworkService : public NMNetworkService {
public:
    using NMNetworkService::NMNetworkService;

    QUrl loginUrl() override;
    void requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) override;
    // Sends nothing: the token counts as valid.
    void refreshAccountData() override;

private:
    void updateAccount(const QVariantMap& user);
};

} // namespace vela
