#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at the maker's own service.
class NMNembaConnectAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::nembaConnect;
    explicit NMNembaConnectAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
};

} // namespace vela
