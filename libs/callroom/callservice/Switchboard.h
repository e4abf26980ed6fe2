#pragma once

#include "libs/callroom/callprotocol/CallProtocol.h"
#include "libs/callroom/callservice/CallIDs.h"
#include "libs/callroom/callservice/IceServers.h"
#include "platform/net/HttpServer.h"

#include <map>

namespace vela {

// The rooms of the call service. Each has a seat for the host and one for the guest, and passes on what one says to the
// other. Whoever says anything else loses the socket. Used on its queue.
class Switchboard : public std::enable_shared_from_this<Switchboard> {
public:
    Switchboard(CallIDs ids, IceServers iceServers, QByteArray password)
        : ids(std::move(ids)), iceServers_(std::move(iceServers)), password_(std::move(password)) {}

    const Queue queue{QStringLiteral("Switchboard")};
    const CallIDs ids;

    bool takesHost(const QByteArray& password) const;
    void accept(const HttpResponder& responder);
    // Empty while the host is not there.
    QVariantMap skinOf(const QString& callID) const;

private:
    struct Caller {
        WebSocket socket;
        QString callID, client; // once seated
        bool isHost = false, isDismissed = false;
    };
    using CallerRef = std::shared_ptr<Caller>;
    struct Room {
        CallerRef host, guest;
        QVariantMap skin;
        CallerRef& seat(bool isHost) { return isHost ? host : guest; }
    };

    // False for what the caller must not say.
    bool hear(const CallerRef& caller, const CallMessage& message);
    bool seat(const CallerRef& caller, const CallMessage& join);
    // The other seat hears `news`.
    void dismiss(CallerRef caller, int code, const QString& news = CallProtocol::hangup);
    static void tell(const CallerRef& caller, const QString& event, const QVariantMap& payload = {});

    const IceServers iceServers_;
    const QByteArray password_;     // see CallService
    std::map<QString, Room> rooms_; // in which somebody sits
};

} // namespace vela
