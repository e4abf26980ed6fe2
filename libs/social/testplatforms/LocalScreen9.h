#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// Live channels and their events; the same for every web account.
class LocalScreen9 : public LocalPlatform {
public:
    using LocalPlatform::LocalPlatform;

    // Adds a channel, whose key is `keyOf(id)`.
    void addChannel(const QString& id, const QString& name);
    void addEvent(const QString& channelID, const QString& start = "2030-12-30T18:00:00");

private:
    void addPaths() override;
    Reply refusalOfToken() const override { return Reply::json(Map{{"error", "AuthExpired"}}, 401); }

    QList<std::pair<QString, QString>> channels_; // id and name
    List events_;
};

} // namespace vela::testing
