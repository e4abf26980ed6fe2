#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at BoxCast, which can stream only with the static RTMP add-on.
class NMBoxCastAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::boxCast;
    explicit NMBoxCastAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    bool isValid() const override { return isTokenValid && hasStaticRTMPFeatureAccess; }

    Property<bool> hasStaticRTMPFeatureAccess{this, "hasStaticRTMPFeatureAccess", false};
};

} // namespace vela
