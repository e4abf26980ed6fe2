#include "platform/web/WebAddress.h"

#include "platform/net/ThisMachine.h"

#include <QRegularExpression>

namespace vela {

// Servers of one's own network have names without a dot, ".local" names or just addresses, and rarely a certificate.
static bool isNearby(const QString& host) {
    return isThisMachine(host) || !host.contains('.') || host.endsWith(u".local") || host.back().isDigit();
}

QUrl webAddressFromText(const QString& text) {
    // In "localhost:8080/clock" and "name:password@server" the part before the colon is no scheme.
    static const QRegularExpression scheme(QStringLiteral("^[a-zA-Z][a-zA-Z0-9+.-]*:(?![0-9]+($|[/?#]))(?![^/]*@)"));
    const QString trimmed = text.trimmed();
    if (trimmed.isEmpty()) return {};
    if (scheme.match(trimmed).hasMatch()) return QUrl(trimmed);
    QUrl address(QStringLiteral("https://") + trimmed);
    if (!address.host().isEmpty() && address.port() != 443 && isNearby(address.host())) address.setScheme("http");
    return address;
}

// What is left of the text behind an "@" might be another address: "x@file:///a" leads to a server of the name "file".
QString withoutLogin(const QString& text) {
    QUrl address = webAddressFromText(text);
    if (!address.isValid() || address.userInfo().isEmpty()) return text;
    address.setUserInfo({});
    return address.toString(QUrl::FullyEncoded);
}

bool isOfTheWeb(const QUrl& url) {
    static const QStringList ofPages{"about", "blob", "data"}, ofServers{"http", "https", "ws", "wss"};
    return ofPages.contains(url.scheme()) ||
           (ofServers.contains(url.scheme()) && !url.host().isEmpty() && !isThisMachine(url.host()));
}

} // namespace vela
