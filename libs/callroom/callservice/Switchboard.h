#pragma once

#include "libs/callroom/callprotocol/CallProtocol.h"
#include "libs/callroom/callservice/CallIDs.h"
#include "libs/callroom/callservice/IceServers.h"
#include "platform/net/Guesses.h"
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

    // Checks the password of somebody at that address who wants to be a host, at once or when it is his turn to guess.
    // `then` hears on the queue whether it is right.
    void checkHost(const QString& address, const QByteArray& password, std::function<void(bool isHost)> then);
    void accept(const HttpServerRequest& request, const HttpResponder& responder);
    // Empty while the host is not there.
    QVariantMap skinOf(const QString& callID) const;

private:
    struct Caller {
        WebSocket socket;
        QString address;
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
    bool hearJoin(const CallerRef& caller, const CallMessage& join);
    bool seat(const CallerRef& caller, const CallMessage& join, const QString& callID, bool isHost);
    bool refuse(const CallerRef& caller, const CallMessage& join, const QString& reason) const;
    // The other seat hears `news`.
    void dismiss(CallerRef caller, int code, const QString& news = CallProtocol::hangup);
    static void tell(const CallerRef& caller, const QString& event, const QVariantMap& payload = {});

    const IceServers iceServers_;
    const QByteArray password_; // see CallService
    Guesses guesses_;
    std::map<QString, Room> rooms_; // in which somebody sits
    struct KeptSeat {
        QString client;
        double until; // by the host clock
    };
    std::map<QString, KeptSeat> keptSeats_; // by call: of hosts who have lost their sockets
};

} // namespace vela
