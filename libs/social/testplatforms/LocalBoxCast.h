#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// An account's channels and the broadcasts scheduled on them. Lists come in pages of two.
class LocalBoxCast : public LocalPlatform {
public:
    struct Broadcast {
        QString id, name, channelId;
        bool hasIngestUrl = true; // the platform's, "/" and `keyOf(id)`
    };
    using LocalPlatform::LocalPlatform;

    void addChannel(const QString& id, const QString& name);
    // Adds it, or replaces the one of its id.
    void setBroadcast(const Broadcast& broadcast);

private:
    void addPaths() override;
    static Reply pageOf(const List& all, const Request& request);
    List broadcastsOf(const std::optional<QString>& channelId) const;

    List channels_;
    QMap<QString, Broadcast> broadcasts_;
};

} // namespace vela::testing
