#include "libs/accounts/kinds/NMInstagramAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMInstagramAccount>("NMInstagramAccount");

QString NMInstagramAccount::profileUrlString() const {
    return pageOfUser("/");
}

} // namespace vela
