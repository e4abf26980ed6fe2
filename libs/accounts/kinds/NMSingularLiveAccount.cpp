#include "libs/accounts/kinds/NMSingularLiveAccount.h"

namespace vela {

static const bool registered = addAccountClass<NMSingularLiveAccount>("NMSingularLiveAccount");

QString NMSingularLiveAccount::profileUrlString() const {
    return QStringLiteral("");
}

} // namespace vela
