#include "libs/accounts/kinds/NMTwitchAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMTwitchAccount>("NMTwitchAccount");

QString NMTwitchAccount::profileUrlString() const {
    return pageOfUser();
}

} // namespace vela
