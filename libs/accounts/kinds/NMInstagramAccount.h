#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Instagram.
class NMInstagramAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::instagram;
    explicit NMInstagramAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
};

} // namespace vela
