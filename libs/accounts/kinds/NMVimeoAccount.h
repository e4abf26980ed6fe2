#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Vimeo, which recordings are uploaded to.
class NMVimeoAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::vimeo;
    explicit NMVimeoAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
};

} // namespace vela
