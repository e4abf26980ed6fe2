#include "libs/accounts/kinds/NMPeriscopeAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMPeriscopeAccount>("NMPeriscopeAccount");

QString NMPeriscopeAccount::profileUrlString() const {
    return pageOfUser();
}

} // namespace vela
