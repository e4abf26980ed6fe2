#include "libs/accounts/kinds/NMNembaConnectAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMNembaConnectAccount>("NMNembaConnectAccount");

QString NMNembaConnectAccount::profileUrlString() const {
    return serviceAddress("web", "/connect/profile");
}

} // namespace vela
