#include "platform/web/WebAddress.h"

#include "platform/net/NetworkStatus.h"

#include <QRegularExpression>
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

bool isOwnAddress(const in6_addr& address) {
    const auto* bytes = address.s6_addr;
    if (IN6_IS_ADDR_V4MAPPED(&address) && (bytes[12] == 127 || bytes[12] == 0)) return true;
    if (IN6_IS_ADDR_LOOPBACK(&address) || IN6_IS_ADDR_UNSPECIFIED(&address)) return true;
    for (const NetworkInterface& each : networkInterfaces())
        for (const auto& own : each.addresses)
            if (const auto other = addressFrom(own.text); other && IN6_ARE_ADDR_EQUAL(&*other, &address)) return true;
    return false;
}

bool isThisMachine(QString host) {
    host = host.toLower();
    while (host.endsWith('.')) host.chop(1);
    if (const auto address = addressFrom(host)) return isOwnAddress(*address);
    const QString own = QSysInfo::machineHostName().toLower(), first = own.section('.', 0, 0);
    return host.isEmpty() || host == u"localhost" || host.endsWith(u".localhost") || host == own || host == first ||
           host == first + ".local";
}

} // namespace

QUrl webAddressFromText(const QString& text) {
    // In "localhost:8080/clock" the part before the colon is no scheme.
    static const QRegularExpression scheme(QStringLiteral("^[a-zA-Z][a-zA-Z0-9+.-]*:(?![0-9]+($|[/?#]))"));
    const QString trimmed = text.trimmed();
    if (trimmed.isEmpty()) return {};
    return QUrl(scheme.match(trimmed).hasMatch() ? trimmed : QStringLiteral("https://") + trimmed);
}

bool isOfTheWeb(const QUrl& url) {
    static const QStringList ofPages{"about", "blob", "data"}, ofServers{"http", "https", "ws", "wss"};
    return ofPages.contains(url.scheme()) || (ofServers.contains(url.scheme()) && !isThisMachine(url.host()));
}

} // namespace vela
