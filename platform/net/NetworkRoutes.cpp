#include "platform/net/Connecting.h"
#include "platform/net/NetworkStatus.h"

#include <QFile>
#include <arpa/inet.h>
#include <linux/rtnetlink.h>
#include <map>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace vela {

namespace {

struct Route {
    unsigned flags = 0;
    QString interface;
};

QString runningInterface(int socket, int index) {
    ifreq request{};
    if (!if_indextoname(index, request.ifr_name) || ioctl(socket, SIOCGIFFLAGS, &request) != 0) return {};
    return request.ifr_flags & IFF_RUNNING ? QString::fromLocal8Bit(request.ifr_name) : QString();
}

// The kernel's answer to a question about one route; none when there is no way.
Route readRoute(int socket) {
    alignas(nlmsghdr) char reply[4096];
    const ssize_t length = recv(socket, reply, sizeof reply, 0);
    auto* header = reinterpret_cast<const nlmsghdr*>(reply);
    if (length < 0 || !NLMSG_OK(header, size_t(length)) || header->nlmsg_type != RTM_NEWROUTE) return {};

    auto* message = static_cast<const rtmsg*>(NLMSG_DATA(header));
    if (message->rtm_type == RTN_LOCAL)
        return {ReachabilityReachable | ReachabilityIsLocalAddress | ReachabilityIsDirect, {}};
    Route route;
    bool hasGateway = false;
    int left = RTM_PAYLOAD(header);
    for (const rtattr* attribute = RTM_RTA(message); RTA_OK(attribute, left); attribute = RTA_NEXT(attribute, left)) {
        if (attribute->rta_type == RTA_GATEWAY || attribute->rta_type == RTA_VIA) hasGateway = true;
        if (attribute->rta_type == RTA_OIF)
            route.interface = runningInterface(socket, *static_cast<const int*>(RTA_DATA(attribute)));
    }
    if (!route.interface.isEmpty())
        route.flags = ReachabilityReachable | (hasGateway ? 0u : unsigned(ReachabilityIsDirect));
    return route;
}

// Asks the kernel where it would send a packet to that address, without sending one.
template <typename Address> Route routeTo(const Address& address) {
    struct {
        nlmsghdr header;
        rtmsg message;
        rtattr attribute;
        Address destination;
    } request{};
    request.header.nlmsg_type = RTM_GETROUTE;
    request.header.nlmsg_flags = NLM_F_REQUEST;
    request.header.nlmsg_len = sizeof request;
    request.message.rtm_family = sizeof address == sizeof(in_addr) ? AF_INET : AF_INET6;
    request.message.rtm_dst_len = sizeof address * 8;
    request.attribute = {RTA_LENGTH(sizeof address), RTA_DST};
    request.destination = address;

    const int socket = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
    Route route;
    if (send(socket, &request, sizeof request, 0) == sizeof request) route = readRoute(socket);
    close(socket);
    return route;
}

// Addresses far away, of nobody in particular.
Route routeToWorld4() {
    return routeTo(in_addr{htonl(0x01000000)});
}
Route routeToWorld6() {
    return routeTo(in6_addr{{{0x20}}});
}

} // namespace

unsigned reachabilityFlags(const QString& host) {
    if (host.isEmpty()) {
        const unsigned flags = routeToWorld4().flags;
        return flags ? flags : routeToWorld6().flags;
    }
    unsigned flags = 0;
    for (const HostAddress& one : addressesOf(host, 0, [] { return false; })) {
        if (one.storage.ss_family == AF_INET)
            flags = routeTo(reinterpret_cast<const sockaddr_in*>(one.get())->sin_addr).flags;
        if (one.storage.ss_family == AF_INET6)
            flags = routeTo(reinterpret_cast<const sockaddr_in6*>(one.get())->sin6_addr).flags;
        if (flags) break;
    }
    return flags;
}

QStringList defaultRouteInterfaces() {
    std::multimap<int, QString> byMetric;
    QFile table(QStringLiteral("/proc/thread-self/net/route"));
    if (table.open(QIODevice::ReadOnly)) {
        for (const QByteArray& line : table.readAll().split('\n')) {
            const auto fields = line.split('\t'); // interface, destination, gateway, flags, -, -, metric, mask
            if (fields.size() > 7 && fields[1] == "00000000" && fields[7] == "00000000")
                byMetric.emplace(fields[6].toInt(), QString::fromLocal8Bit(fields[0]));
        }
    }
    QStringList result;
    for (auto& [metric, interface] : byMetric) result.append(interface);
    if (auto interface = routeToWorld6().interface; !interface.isEmpty()) result.append(interface);
    result.removeDuplicates();
    return result;
}

} // namespace vela
