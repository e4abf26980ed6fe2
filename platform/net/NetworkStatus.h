#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <QStringList>
#include <optional>

namespace vela {

// How a host can be reached, as a set of flags.
enum ReachabilityFlag : unsigned {
    ReachabilityTransientConnection = 1,
    ReachabilityReachable = 2,
    ReachabilityConnectionRequired = 4,
    ReachabilityConnectionOnTraffic = 8,
    ReachabilityInterventionRequired = 16,
    ReachabilityConnectionOnDemand = 32,
    ReachabilityIsLocalAddress = 0x10000, // one of this machine's own
    ReachabilityIsDirect = 0x20000,       // without a gateway
};

// Asks the system's routes; nothing is sent to the host, but its name may have to be resolved, and the call waits for
// that. Without a host: whether any way leads out of this machine. 0 when there is none.
unsigned reachabilityFlags(const QString& host = {});

// Calls the handler after each change of addresses, links or routes; several that come together make one call.
// An empty token when the system gives no news.
[[nodiscard]] Token observeNetworkChanges(const Queue& queue, Block handler);

struct NetworkInterface {
    enum Kind { Unknown, Ethernet, Wifi, Loopback, Other };
    struct Address {
        QString text; // "192.0.2.1", "fe80::1"
        bool isIPv6 = false;
    };

    QString name; // "eth0"
    Kind kind = Unknown;
    bool isUp = false;
    QList<Address> addresses;
    std::optional<quint64> bytesReceived, bytesSent; // since the interface exists
    bool hasNeighbours = false;                      // else it leads to one other end, as that of a VPN does
};

// In the system's order. Empty when the list can't be read.
QList<NetworkInterface> networkInterfaces();

// The interfaces by which this machine reaches the world, the preferred one first.
QStringList defaultRouteInterfaces();

// The IPv4 address at which others nearby reach this machine: phones, cameras. Empty without one.
QString addressForOthers(QList<NetworkInterface> interfaces = networkInterfaces(),
                         const QStringList& defaultRoutes = defaultRouteInterfaces());

} // namespace vela
