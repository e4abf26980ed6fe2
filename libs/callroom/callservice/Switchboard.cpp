#include "libs/callroom/callservice/Switchboard.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

using Protocol = CallProtocol;

constexpr int normalClosure = 1000, policyViolation = 1008;
constexpr Seconds joinPatience(10);
constexpr Seconds silencePatience(5); // twice this, and the seat of somebody who has vanished is free
// For a host whose line is cut for a moment: the call goes on. A second computer with the same show may wait for the
// seat, and would take the guest out of the one that is on air. The guest may be away just then, too, as their page
// looks for another way.
constexpr double returnPatience = 10; // s

void reply(const WebSocket& socket, const CallMessage& to, const char* status, const QVariantMap& response = {}) {
    socket.sendText(
        CallMessage{to.topic, Protocol::reply, {{"status", status}, {"response", response}}, to.ref}.json());
}

} // namespace

void Switchboard::checkHost(const QString& address, const QByteArray& password, std::function<void(bool)> then) {
    requireCurrent(queue);
    if (password_.isEmpty()) return then(true);
    const auto guesser = Guesses::at(address);
    const QString right = QString::fromUtf8(password_);
    const auto wait = guesses_.wait(guesser, right);
    if (!wait) return then(false);
    const auto check = [self = shared_from_this(), guesser, right, password, then = std::move(then)] {
        const bool isRight = isSameSecret(password, self->password_);
        if (!password.isEmpty()) self->guesses_.note(guesser, right, isRight);
        then(isRight);
    };
    *wait > Seconds(0) ? queue.after(*wait, check) : check();
}

void Switchboard::accept(const HttpServerRequest& request, const HttpResponder& responder) {
    requireCurrent(queue);
    const auto caller = std::make_shared<Caller>();
    caller->address = request.peerAddress;
    const auto self = shared_from_this();
    const auto heard = [self, caller](const QByteArray& bytes, bool isText) {
        if (caller->isDismissed) return;
        const bool fits = bytes.size() <= (caller->isHost ? Protocol::largestSkin : Protocol::largestMessage);
        const auto message = isText && fits ? CallMessage::fromJson(bytes) : std::nullopt;
        if (!message || !self->hear(caller, *message)) self->dismiss(caller, policyViolation);
    };
    const auto closed = [self, caller](const Error&) { self->dismiss(caller, normalClosure, Protocol::departed); };
    caller->socket = responder.acceptWebSocket(queue, {.message = heard, .closed = closed},
                                               {.messageSize = Protocol::largestSkin, .timeout = silencePatience});
    queue.after(joinPatience, [self, weak = std::weak_ptr(caller)] { // who has gone leaves no socket behind
        const CallerRef caller = weak.lock();
        if (caller && caller->callID.isEmpty()) self->dismiss(caller, policyViolation);
    });
}

QVariantMap Switchboard::skinOf(const QString& callID) const {
    requireCurrent(queue);
    const auto room = rooms_.find(callID);
    return room == rooms_.end() ? QVariantMap() : room->second.skin;
}

bool Switchboard::hear(const CallerRef& caller, const CallMessage& message) {
    requireCurrent(queue);
    if (message.topic == Protocol::heartbeatTopic && message.event == Protocol::heartbeat) {
        reply(caller->socket, message, "ok");
        return true;
    }
    if (caller->callID.isEmpty()) return message.event == Protocol::join && hearJoin(caller, message);

    static const QStringList ofHost{Protocol::offer, Protocol::candidate, Protocol::hangup, Protocol::skin};
    static const QStringList ofGuest{Protocol::answer, Protocol::candidate, Protocol::hangup};
    if (message.topic != Protocol::roomPrefix + caller->callID) return false;
    if (!(caller->isHost ? ofHost : ofGuest).contains(message.event)) return false;
    Room& room = rooms_.at(caller->callID);
    if (message.event == Protocol::skin) room.skin = message.payload;
    if (message.event == Protocol::hangup)
        dismiss(caller, normalClosure);
    else
        tell(room.seat(!caller->isHost), message.event, message.payload);
    return true;
}

bool Switchboard::refuse(const CallerRef& caller, const CallMessage& join, const QString& reason) const {
    reply(caller->socket, join, "error", {{"reason", reason}});
    return false;
}

bool Switchboard::hearJoin(const CallerRef& caller, const CallMessage& join) {
    const QString role = join.payload["role"].toString(), client = join.payload["client"].toString();
    if (!join.topic.startsWith(Protocol::roomPrefix) || client.isEmpty()) return false;
    if (role != Protocol::host && role != Protocol::guest) return false;
    const QString callID = join.topic.mid(Protocol::roomPrefix.size());
    const bool isHost = role == Protocol::host;
    if (!ids.knows(callID)) return refuse(caller, join, Protocol::unknown);
    if (!isHost) return seat(caller, join, callID, false);
    checkHost(caller->address, join.payload["password"].toString().toUtf8(),
              [self = shared_from_this(), caller, join, callID](bool mayHost) {
                  if (caller->isDismissed || !caller->callID.isEmpty()) return; // he did not wait for his turn
                  const bool isSeated =
                      mayHost ? self->seat(caller, join, callID, true) : self->refuse(caller, join, Protocol::refused);
                  if (!isSeated) self->dismiss(caller, policyViolation);
              });
    return true;
}

bool Switchboard::seat(const CallerRef& caller, const CallMessage& join, const QString& callID, bool isHost) {
    const QString client = join.payload["client"].toString();
    const bool takesOver = isHost && join.payload["takesOver"].toBool();
    const auto kept = isHost ? keptSeats_.find(callID) : keptSeats_.end();
    const bool isKept = kept != keptSeats_.end() && kept->second.client != client && hostSeconds() < kept->second.until;
    if (isKept && !takesOver) return refuse(caller, join, Protocol::taken);
    if (const CallerRef sitting = rooms_[callID].seat(isHost)) {
        if (sitting->client != client && !takesOver) return refuse(caller, join, Protocol::taken);
        dismiss(sitting, normalClosure, Protocol::departed);
    }
    if (isHost) keptSeats_.erase(callID);

    *caller = {caller->socket, caller->address, callID, client, isHost};
    Room& room = rooms_[callID];
    room.seat(isHost) = caller;
    reply(caller->socket, join, "ok");
    if (!room.host || !room.guest) return true;
    if (!isHost) tell(caller, Protocol::skin, room.skin);
    const QVariantMap ways{{"iceServers", QVariant(iceServers_.addressesAt(QDateTime::currentDateTimeUtc())).toList()}};
    tell(room.guest, Protocol::arrived, ways);
    tell(room.host, Protocol::arrived, ways);
    return true;
}

void Switchboard::dismiss(CallerRef caller, int code, const QString& news) {
    if (std::exchange(caller->isDismissed, true)) return;
    caller->socket.close(code);
    if (caller->callID.isEmpty()) return;
    Room& room = rooms_.at(caller->callID);
    room.seat(caller->isHost).reset();
    if (caller->isHost) room.skin.clear();
    if (caller->isHost && news == Protocol::departed) {
        const double now = hostSeconds();
        std::erase_if(keptSeats_, [now](const auto& seat) { return seat.second.until < now; });
        keptSeats_[caller->callID] = {caller->client, now + returnPatience};
    }
    if (const CallerRef other = room.seat(!caller->isHost))
        tell(other, news);
    else
        rooms_.erase(caller->callID);
}

void Switchboard::tell(const CallerRef& caller, const QString& event, const QVariantMap& payload) {
    if (caller) caller->socket.sendText(CallMessage{Protocol::roomPrefix + caller->callID, event, payload}.json());
}

} // namespace vela
