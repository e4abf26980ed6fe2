#include "libs/social/NMUserAccount.h"

#include "libs/accounts/kinds/NMFacebookAccount.h"

namespace vela {

QString NMUserAccount::accessToken() const {
    return account_ ? account_->accessToken() : accessToken_;
}

QString NMUserAccount::userName() const {
    return account_ ? account_->userName() : userName_;
}

NMFacebookUserAccount::NMFacebookUserAccount(const Ref<NMFacebookAccount>& account) : NMUserAccount(account) {}

} // namespace vela
