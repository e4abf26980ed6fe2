#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// Broadcasts that are created, published and stopped.
class LocalPeriscope : public LocalPlatform {
public:
    struct Broadcast {
        QString id, title;
        QString state = "not_started"; // then "running", then "ended"
        int stops = 0;                 // how often it was asked to stop it
    };
    using LocalPlatform::LocalPlatform;

    // The broadcasts are called "broadcast1", "broadcast2" …; the key is `keyOf(id)`.
    QList<Broadcast> broadcasts() const;

private:
    void addPaths() override;
    // Answers 404 unless the request names a broadcast.
    void onBroadcast(const QString& path, std::function<Map(Broadcast&, const Request&)> answer);

    QList<Broadcast> broadcasts_;
};

} // namespace vela::testing
