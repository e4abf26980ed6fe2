#include "plugins/qc/calls/WebCall.h"

namespace vela {

QStringList addressesIn(const QString& list) {
    QStringList addresses;
    for (const QString& line : list.split('\n', Qt::SkipEmptyParts))
        if (const QString address = line.trimmed(); !address.isEmpty() && !address.startsWith('#'))
            addresses.append(OutsideCalls::meantBy(address));
    return addresses;
}

HttpRequest callOf(const QString& address) {
    const auto own = OutsideCalls::ownServer();
    const QString base = own.port ? QStringLiteral("http://127.0.0.1:%1").arg(own.port) : QString();
    HttpRequest request{.url = QUrl(address.startsWith('/') ? base + address : address), .timeout = Seconds(10)};
    const bool isOwn = request.url.scheme() == "http" && request.url.port() == own.port &&
                       QStringList{"127.0.0.1", "localhost", "::1"}.contains(request.url.host());
    if (isOwn && !own.passwordHash.isEmpty()) request.headers.set("X-VelaCast-Password-SHA256", own.passwordHash);
    return request;
}

} // namespace vela
