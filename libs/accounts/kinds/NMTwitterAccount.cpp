#include "accounts/kinds/NMTwitterAccount.h"

#include "accounts/store/NMAccountDataStorageProvisioningService.h"

namespace vela {

static const bool registered = addAccountClass<NMTwitterAccount>("NMTwitterAccount");

QString NMTwitterAccount::profileUrlString() const {
    return pageOfUser();
}

Ref<NMAccountDataStorageProvisioningService> NMTwitterAccount::makeStorageService() {
    return std::make_shared<NMTwitterDataStorageProvisioningService>(refOf(this));
}

} // namespace vela
