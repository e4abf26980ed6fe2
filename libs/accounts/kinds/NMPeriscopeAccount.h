#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Periscope.
class NMPeriscopeAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::periscope;
    explicit NMPeriscopeAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;

    Property<QString> twitterId{this, "twitterId"}, twitterUsername{this, "twitterUsername"};
    Property<QString> displayName{this, "displayName"};
    Property<bool> isUserLoggedInBrowser{this, "isUserLoggedInBrowser", true}; // not stored
};

} // namespace vela
