#pragma once

#include "libs/accounts/NMAccount.h"

namespace vela {

// An account at Zoom, with which meetings are joined.
class NMZoomAccount : public NMAccount {
public:
    static constexpr auto provider = NMWebServiceProvider::zoom;
    explicit NMZoomAccount(const QUuid& uuid = {}) : NMAccount(provider, uuid) {}

    QString profileUrlString() const override;
    // The scope of the sign-in.
    static QStringList permissions();

    Property<QString> zakToken{this, "zakToken"}; // a secret; not stored

protected:
    void setup() override;
    // Names are free to choose at Zoom.
    bool isSameUser(const NMAccount& other) const override;
};

} // namespace vela
