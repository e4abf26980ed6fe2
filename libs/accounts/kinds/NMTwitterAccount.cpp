#include "libs/accounts/kinds/NMTwitterAccount.h"

#include "libs/accounts/services/NMTwitterNetworkService.h"
#include "libs/accounts/store/NMAccountDataStorageProvisioningService.h"

namespace vela {

static const bool registered = addAccountClass<NMTwitterAccount>("NMTwitterAccount");

QString NMTwitterAccount::profileUrlString() const {
    return pageOfUser();
}

void NMTwitterAccount::requestAccessPin() {
    if (const auto service = std::dynamic_pointer_cast<NMTwitterNetworkService>(networkService()))
        service->requestAccessPin();
}

void NMTwitterAccount::requestAccessTokenWith(const QString& pin) {
    if (const auto service = std::dynamic_pointer_cast<NMTwitterNetworkService>(networkService()))
        service->requestAccessTokenWith(pin);
}

std::optional<OAuth1Consumer> NMTwitterAccount::twitterConsumer() const {
    const auto record = registeredCredentials();
    if (!record || !record->isComplete()) return std::nullopt;
    return OAuth1Consumer{record->clientID, record->clientSecret};
}

Ref<NMAccountDataStorageProvisioningService> NMTwitterAccount::makeStorageService() {
    return std::make_shared<NMTwitterDataStorageProvisioningService>(refOf(this));
}

} // namespace vela
