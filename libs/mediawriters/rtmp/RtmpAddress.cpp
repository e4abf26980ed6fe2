#include "libs/mediawriters/rtmp/RtmpAddress.h"

namespace vela {

Error rtmpError(RtmpFailure failure, const QString& description) {
    return Error::describing(RtmpErrorDomain, int64_t(failure), description);
}

Result<RtmpAddress> RtmpAddress::fromUrl(const QUrl& url) {
    const QString scheme = url.scheme();
    RtmpAddress address;
    address.isSecure = scheme == QLatin1String("rtmps");
    if (!url.isValid() || url.host().isEmpty() || (scheme != QLatin1String("rtmp") && !address.isSecure))
        return rtmpError(RtmpFailure::BadAddress, QStringLiteral("The server's address is no RTMP address"));
    address.host = url.host(QUrl::FullyEncoded);
    address.port = url.port(address.isSecure ? 443 : 1935);
    // Blanks and foreign letters go back to what they were. Other escapes are part of the key.
    const QString path = url.path(QUrl::PrettyDecoded);
    const qsizetype end = path.lastIndexOf(QLatin1Char('/'));
    address.application = path.left(end).mid(1);
    address.streamName = path.mid(end + 1);
    if (address.application.isEmpty() || address.streamName.isEmpty()) {
        return rtmpError(RtmpFailure::BadAddress,
                         QStringLiteral("The server's address needs an application and a stream key"));
    }
    if (url.hasQuery()) address.streamName += QLatin1Char('?') + url.query(QUrl::PrettyDecoded);
    address.user = url.userName(QUrl::FullyDecoded);
    address.password = url.password(QUrl::FullyDecoded);
    return address;
}

QString RtmpAddress::place() const {
    return (host.contains(QLatin1Char(':')) ? QStringLiteral("[%1]:%2") : QStringLiteral("%1:%2")).arg(host).arg(port);
}

QString RtmpAddress::applicationUrl() const {
    return QStringLiteral("%1://%2/%3")
        .arg(isSecure ? QStringLiteral("rtmps") : QStringLiteral("rtmp"), place(), application);
}

} // namespace vela
