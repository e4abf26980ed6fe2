#include "libs/accounts/kinds/NMBoxCastAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMBoxCastAccount>("NMBoxCastAccount");

QString NMBoxCastAccount::profileUrlString() const {
    return serviceAddress("dashboard", "/#/settings/my-account");
}

} // namespace vela
