#include "platform/net/NetworkStatus.h"

#include <QFile>
#include <algorithm>
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>

namespace vela {

namespace {

QByteArray readAttribute(const QString& name, const char* attribute) {
    QFile file(QStringLiteral("/sys/class/net/%1/%2").arg(name, QLatin1String(attribute)));
    return file.open(QIODevice::ReadOnly) ? file.readAll().trimmed() : QByteArray();
}

std::optional<quint64> readCounter(const QString& name, const char* attribute) {
    bool isNumber = false;
    const quint64 value = readAttribute(name, attribute).toULongLong(&isNumber);
    return isNumber ? std::optional(value) : std::nullopt;
}

NetworkInterface::Kind kindOf(const QString& name) {
    const int hardware = readAttribute(name, "type").toInt();
    if (hardware == ARPHRD_LOOPBACK) return NetworkInterface::Loopback;
    const QByteArray events = readAttribute(name, "uevent");
    if (events.contains("DEVTYPE=wlan")) return NetworkInterface::Wifi;
    if (events.contains("DEVTYPE=")) return NetworkInterface::Other; // bridges, virtual networks, bonds
    return hardware == ARPHRD_ETHER ? NetworkInterface::Ethernet : NetworkInterface::Unknown;
}

std::optional<NetworkInterface::Address> addressOf(const sockaddr* address) {
    if (!address) return std::nullopt;
    char text[INET6_ADDRSTRLEN] = "";
    const bool isIPv6 = address->sa_family == AF_INET6;
    if (isIPv6)
        inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr, text, sizeof text);
    else if (address->sa_family == AF_INET)
        inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, text, sizeof text);
    if (!*text) return std::nullopt;
    return NetworkInterface::Address{QString::fromLatin1(text), isIPv6};
}

} // namespace

QList<NetworkInterface> networkInterfaces() {
    ifaddrs* entries = nullptr;
    if (getifaddrs(&entries) != 0) return {};
    QList<NetworkInterface> result;
    for (const ifaddrs* entry = entries; entry; entry = entry->ifa_next) {
        const QString name = QString::fromLocal8Bit(entry->ifa_name);
        auto known = std::ranges::find(result, name, &NetworkInterface::name);
        if (known == result.end()) {
            result.append({name,
                           kindOf(name),
                           bool(entry->ifa_flags & IFF_UP),
                           {},
                           readCounter(name, "statistics/rx_bytes"),
                           readCounter(name, "statistics/tx_bytes"),
                           bool(entry->ifa_flags & IFF_BROADCAST)});
            known = result.end() - 1;
        }
        if (auto address = addressOf(entry->ifa_addr)) known->addresses.append(*address);
    }
    freeifaddrs(entries);
    return result;
}

// Other networks than those on the way to the world may be bridges that only this machine knows.
QString addressForOthers(QList<NetworkInterface> interfaces, const QStringList& defaultRoutes) {
    const auto rank = [&](const NetworkInterface& each) {
        const auto way = each.hasNeighbours ? defaultRoutes.indexOf(each.name) : -1;
        const bool isCableOrWifi = each.kind == NetworkInterface::Ethernet || each.kind == NetworkInterface::Wifi;
        return way >= 0 ? way : defaultRoutes.size() + !isCableOrWifi;
    };
    std::ranges::stable_sort(interfaces, {}, rank);
    for (const NetworkInterface& each : std::as_const(interfaces))
        for (const NetworkInterface::Address& address : each.addresses)
            if (each.isUp && !address.isIPv6 && !address.text.startsWith(u"127.")) return address.text;
    return {};
}

} // namespace vela
