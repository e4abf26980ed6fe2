#include "platform/net/ThisMachine.h"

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

QList<QStringList> wordsOfLines(const QString& path) {
    QFile file(path);
    QList<QStringList> lines;
    if (!file.open(QIODevice::ReadOnly)) return lines;
    for (const QString& line : QString::fromUtf8(file.readAll()).toLower().split('\n'))
        lines.append(line.section('#', 0, 0).simplified().split(' '));
    return lines;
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
    if (host.startsWith(first + '.'))
        for (const QStringList& words : wordsOfLines("/etc/resolv.conf"))
            if ((words[0] == u"search" || words[0] == u"domain") &&
                (words.contains(host.mid(first.size() + 1)) || words.contains(host.mid(first.size() + 1) + '.')))
                return true;
    return std::ranges::any_of(wordsOfLines("/etc/hosts"), [&](const QStringList& words) {
        return words.indexOf(host) > 0 && (words.contains(first) || isOwnAddress(words[0]));
    });
}

} // namespace vela
