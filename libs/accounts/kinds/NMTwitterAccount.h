#pragma once

#include "accounts/NMAccount.h"
#include "accounts/web/OAuth1.h"

namespace vela {

// An account at Twitter, whose requests are signed.
class NMTwitterAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::twitter;
    explicit NMTwitterAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;

    Property<std::optional<OAuth1Token>> oaToken{this, "oaToken"};

protected:
    Ref<NMAccountDataStorageProvisioningService> makeStorageService() override;
};

} // namespace vela
