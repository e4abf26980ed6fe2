#include "platform/net/ThisMachine.h"

#include "platform/net/HostNames.h"
#include "platform/net/NetworkStatus.h"

#include <QFile>
#include <QSysInfo>
#include <arpa/inet.h>

namespace vela {

namespace {

// As IPv6, which also has room for an IPv4 address. None for a name.
std::optional<in6_addr> addressFrom(const QString& text) {
    const QByteArray number = text.section('%', 0, 0).toLatin1();
    in6_addr address;
    if (inet_pton(AF_INET6, number.constData(), &address) == 1 ||
        inet_pton(AF_INET6, ("::ffff:" + number).constData(), &address) == 1)
        return address;
    return {};
}

// Whether the machine looks for names without a dot in that domain, too.
bool isSearched(const QString& domain) {
    QFile file("/etc/resolv.conf");
    if (!file.open(QIODevice::ReadOnly)) return false;
    for (const QString& line : QString::fromUtf8(file.readAll()).toLower().split('\n')) {
        const QStringList words = line.section('#', 0, 0).simplified().split(' ');
        if ((words[0] == u"search" || words[0] == u"domain") &&
            (words.contains(domain) || words.contains(domain + '.')))
            return true;
    }
    return false;
}

} // namespace

bool isOwnAddress(const QString& text) {
    const auto address = addressFrom(text);
    if (!address) return false;
    const auto* bytes = address->s6_addr;
    if (IN6_IS_ADDR_V4MAPPED(&*address) && (bytes[12] == 127 || bytes[12] == 0)) return true;
    if (IN6_IS_ADDR_LOOPBACK(&*address) || IN6_IS_ADDR_UNSPECIFIED(&*address)) return true;
    for (const NetworkInterface& each : networkInterfaces())
        for (const auto& own : each.addresses)
            if (const auto other = addressFrom(own.text); other && IN6_ARE_ADDR_EQUAL(&*other, &*address)) return true;
    return false;
}

QString networkOf(const QString& peerAddress) {
    auto address = addressFrom(peerAddress);
    if (!address) return peerAddress;
    if (IN6_IS_ADDR_LOOPBACK(&*address) || peerAddress.startsWith(u"127.")) return {};
    if (IN6_IS_ADDR_V4MAPPED(&*address)) return peerAddress;
    std::fill(address->s6_addr + 8, address->s6_addr + 16, 0);
    char text[INET6_ADDRSTRLEN] = "";
    return QString::fromLatin1(inet_ntop(AF_INET6, &*address, text, sizeof text));
}

QString clientAt(const QString& peerAddress) {
    const QString network = networkOf(peerAddress);
    if (network.isEmpty()) return {};
    for (const NetworkInterface& each : networkInterfaces())
        for (const auto& own : each.addresses)
            if (networkOf(own.text) == network) return peerAddress;
    return network;
}

bool isThisMachine(QString host) {
    host = host.toLower();
    while (host.endsWith('.')) host.chop(1);
    if (addressFrom(host)) return isOwnAddress(host);
    const QString own = QSysInfo::machineHostName().toLower(), first = own.section('.', 0, 0);
    if (host == own || host == first || host == first + ".local") return true;
    if (host == u"localhost" || host.endsWith(u".localhost")) return true;
    if (host.startsWith(first + '.') && isSearched(host.mid(first.size() + 1))) return true;
    static auto& known = *new HostNames("/etc/hosts");
    const QList<QByteArray> addresses = known.addressesOf(host), ours = known.addressesOf(first);
    return std::ranges::any_of(addresses, [&](const QByteArray& each) {
        return ours.contains(each) || isOwnAddress(QString::fromUtf8(each));
    });
}

} // namespace vela
