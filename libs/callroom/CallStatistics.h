#pragma once

#include <QSize>

namespace vela {

// How a call went in its last second.
struct CallStatistics {
    qint64 sentBitRate = 0, receivedBitRate = 0; // bit/s
    qint64 lostPackets = 0;                      // of the partner's, since the connection was made
    double roundTripTime = 0;                    // s
    QSize pictureSize{0, 0};                     // the partner's
    double frameRate = 0;
    bool operator==(const CallStatistics&) const = default;
};

} // namespace vela
