#include "libs/accounts/kinds/NMVimeoAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMVimeoAccount>("NMVimeoAccount");

QString NMVimeoAccount::profileUrlString() const {
    return serviceAddress("web", "/user" + identifier());
}

} // namespace vela
