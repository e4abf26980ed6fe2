#include "libs/accounts/kinds/NMScreen9Account.h"

#include "libs/accounts/services/NMNetworkService.h"

namespace vela {

static const bool registered = addAccountClass<NMScreen9Account>("NMScreen9Account");

QString NMScreen9Account::profileUrlString() const {
    const QString id = accountId;
    if (id.isNull()) return {};
    const QString address = serviceAddress("console", "/3/#/" + id + "/settings/general");
    return QUrl(address, QUrl::StrictMode).isValid() ? address : QString();
}

bool NMScreen9Account::isSameUser(const NMAccount& other) const {
    return areEqualTexts(userName, other.userName) && areEqualTexts(email, other.email);
}

void NMScreen9Account::renewFrom(const NMAccount& newer) {
    webAccounts = static_cast<const NMScreen9Account&>(newer).webAccounts();
    NMAccount::renewFrom(newer);
}

void NMScreen9Account::checkOAuthExpirationMessage() {
    if (networkService()) networkService()->requestAccountUserData(false);
}

} // namespace vela
