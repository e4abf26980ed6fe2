#pragma once

#include <QDateTime>
#include <QStringList>

namespace vela {

// The STUN and TURN servers that host and guest are told of.
struct IceServers {
    QStringList addresses; // "stun://host:port", "turn://user:password@host:port", "turn://host:port"
    QByteArray turnSecret; // which the TURN servers without a user share with us; told to nobody

    // With the secret, those servers get a user and a password that are good for a day.
    QStringList addressesAt(const QDateTime& now) const;
};

} // namespace vela
