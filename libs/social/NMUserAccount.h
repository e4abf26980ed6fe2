#pragma once

#include "platform/object/Value.h"

namespace vela {

class NMAccount;
class NMFacebookAccount;

// On whose behalf a request is made: one of the user's accounts, whose token is read anew each time, or an identity
// with a fixed token. Or nobody, whose texts are null. A value; from any thread.
class NMUserAccount {
public:
    NMUserAccount() = default;
    explicit NMUserAccount(Ref<NMAccount> account) : account_(std::move(account)) {}
    NMUserAccount(QString accessToken, QString userName)
        : accessToken_(std::move(accessToken)), userName_(std::move(userName)) {}

    QString accessToken() const;
    QString userName() const;

private:
    Ref<NMAccount> account_;
    QString accessToken_, userName_;
};

// A user of Facebook, for requests that must not be given the token of another service.
class NMFacebookUserAccount : public NMUserAccount {
public:
    NMFacebookUserAccount() = default;
    NMFacebookUserAccount(const Ref<NMFacebookAccount>& account);
    NMFacebookUserAccount(QString accessToken, QString userName)
        : NMUserAccount(std::move(accessToken), std::move(userName)) {}
};

} // namespace vela
