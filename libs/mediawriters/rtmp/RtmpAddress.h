#pragma once

#include "platform/object/Result.h"

#include <QUrl>

namespace vela {

// What can go wrong with a stream; the codes of errors in RtmpErrorDomain. Their texts tell neither key nor password.
enum class RtmpFailure {
    BadAddress = 1,
    Unreachable,        // no such host, or nobody listens there
    NoAnswer,           // nothing came in time
    CertificateRefused, // the server cannot prove who it is
    LoginRefused,       // user name or password
    PublishRefused,     // the key, mostly
    ConnectionLost,
    Cancelled,
    Unsupported, // a codec that this protocol has no place for
    NoWay,       // to the server, as long as there is no network or its host is away
    InUse,       // the key, by a sender that may only not be missed yet; some servers say so of a wrong one, too
};
inline const QString RtmpErrorDomain = QStringLiteral("com.nemba.nmmo.rtmp");
Error rtmpError(RtmpFailure failure, const QString& description);

// Where a stream goes: rtmp[s]://user:password@host:port/application/key?query
struct RtmpAddress {
    static Result<RtmpAddress> fromUrl(const QUrl& url);

    QString host;
    int port = 0;
    bool isSecure = false;
    QString application;
    QString streamName; // secret, with the query
    QString user, password;

    // Host and port, as may be shown.
    QString place() const;
    // The address without any secret.
    QString applicationUrl() const;
};

} // namespace vela
