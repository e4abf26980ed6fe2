#pragma once

#include "libs/accounts/NMAccount.h"
#include "libs/accounts/web/OAuth1.h"

namespace vela {

// An account at Twitter, whose requests are signed.
class NMTwitterAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::twitter;
    explicit NMTwitterAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    // The two steps of signing in; see NMTwitterNetworkService.
    void requestAccessPin();
    void requestAccessTokenWith(const QString& pin);
    // The application's registration, which signs together with `oaToken`. None without its ID or its secret.
    std::optional<OAuth1Consumer> twitterConsumer() const;

    // The request token while the user signs in, the access token afterwards.
    Property<std::optional<OAuth1Token>> oaToken{this, "oaToken"};

protected:
    Ref<NMAccountDataStorageProvisioningService> makeStorageService() override;
};

} // namespace vela
