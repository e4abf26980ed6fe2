#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// A channel at YouTube. Its `identifier` tells it from others, whatever their names.
class NMYoutubeAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::youtube;
    explicit NMYoutubeAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    // What requests are counted under: the beginning of the access token, so it is a secret, too.
    QString quotaUser() const { return accessToken().left(40); }

protected:
    bool isSameUser(const NMAccount& other) const override;
};

} // namespace vela
