#pragma once

#include <QUrl>
#include <QVariantMap>
#include <optional>

namespace vela {

// One message on the call service's socket, in the form of Phoenix channels.
struct CallMessage {
    QString topic, event;
    QVariantMap payload;
    QString ref; // a reply repeats it

    QByteArray json() const;
    // Reads a message; none for what is no such.
    static std::optional<CallMessage> fromJson(const QByteArray& json);
};

// Every address and word that host, service and the guest's page (resources/call) share. docs/calls.md tells the order.
struct CallProtocol {
    // POST answers {id}, or 403 without the service's password as a bearer token. GET of the path, a slash and an id
    // answers {skin}, or 404.
    static inline const QString channelsPath = QStringLiteral("/api/channels");
    static inline const QString socketPath = QStringLiteral("/socket/websocket");

    // The service's address may have a path, and slashes at its end.
    static QUrl channelsURL(const QString& service);
    static QUrl channelURL(const QString& service, const QString& callID);
    static QUrl socketURL(const QString& service);
    // The id stands behind the "#", which browsers send to nobody.
    static QString guestLink(const QString& service, const QString& callID);
    // The id in such a link. Any other text is one itself.
    static QString callIDIn(const QString& text);

    static inline const QString roomPrefix = QStringLiteral("room:"), heartbeatTopic = QStringLiteral("phoenix");

    // To the service. Who joins again with the same `client` takes over the seat, and so does a host who `takesOver`.
    static inline const QString join = QStringLiteral("phx_join"); // {role, client}; of a host {password, takesOver}
    static inline const QString heartbeat = QStringLiteral("heartbeat");
    static inline const QString host = QStringLiteral("host"), guest = QStringLiteral("guest");
    // From it: {status: "ok"} or {status: "error", response: {reason}}.
    static inline const QString reply = QStringLiteral("phx_reply");
    static inline const QString unknown = QStringLiteral("unknown"), taken = QStringLiteral("taken");
    static inline const QString refused = QStringLiteral("refused"); // the password is wrong
    static inline const QString arrived = QStringLiteral("arrived"); // both seats are taken: {iceServers}
    // From one seat to the other. The host numbers its offers, and what belongs to one repeats its `attempt`.
    static inline const QString offer = QStringLiteral("offer"), answer = QStringLiteral("answer"); // {attempt, sdp}
    static inline const QString candidate = QStringLiteral("candidate"); // {attempt, candidate, sdpMLineIndex}
    static inline const QString skin = QStringLiteral("skin"); // {title, welcomeText, backgroundColor, textColor, logo}
    static inline const QString hangup = QStringLiteral("hangup");
    // From the service, for one whose socket has ended without a hangup. A call that runs goes on.
    static inline const QString departed = QStringLiteral("departed");

    static constexpr qint64 largestSkin = 512 << 10, largestMessage = 64 << 10; // bytes
};

} // namespace vela
