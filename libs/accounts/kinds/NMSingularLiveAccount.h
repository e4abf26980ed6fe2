#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Singular.live.
class NMSingularLiveAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::singularLive;
    explicit NMSingularLiveAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
};

} // namespace vela
