#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// One of the accounts that a login reaches. Absent texts are null.
struct NMScreen9WebAccount {
    QString accountId, accountName, username, email, userId;
    friend bool operator==(const NMScreen9WebAccount&, const NMScreen9WebAccount&) = default;
};

// A login at Quickchannel, and the one of its web accounts that the user has chosen.
class NMScreen9Account : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::screen9;
    explicit NMScreen9Account(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    // Loads the user data anew, which shows whether the token still holds.
    void checkOAuthExpirationMessage();
    void renewFrom(const NMAccount& newer) override;

    Property<QString> accountId{this, "accountId"}, accountName{this, "accountName"}, userId{this, "userId"};
    ListProperty<NMScreen9WebAccount> webAccounts{this, "webAccounts"}; // not stored

protected:
    bool isSameUser(const NMAccount& other) const override;
};

} // namespace vela
