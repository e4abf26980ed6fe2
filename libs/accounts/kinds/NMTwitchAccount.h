#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Twitch.
class NMTwitchAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::twitch;
    explicit NMTwitchAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
};

} // namespace vela
