#pragma once

#include "libs/callroom/callprotocol/CallProtocol.h"
#include "libs/callroom/callservice/CallService.h"
#include "platform/testing/Testing.h"

namespace vela::testing {

struct LocalCallService {
    const CallIDs ids{"a secret for tests"};
    CallService service{ids, {.iceServers = {}}};
    const int port = service.start(0).valueOr(0);
    const QString address = QStringLiteral("http://127.0.0.1:%1").arg(port);
};

// Somebody on the service's socket, who keeps what is said to them.
class Caller {
public:
    Caller(const QString& service, const QString& callID) : topic_(CallProtocol::roomPrefix + callID) {
        socket = connectWebSocket(
            {.url = CallProtocol::socketURL(service)}, Queue::main(),
            {.message = [heard = heard_](const QByteArray& json,
                                         bool) { heard->messages.append(CallMessage::fromJson(json).value()); },
             .closed = [heard = heard_](const Error&) { heard->isClosed = true; }});
    }
    ~Caller() { socket.close(); }

    // "ok", or why not.
    QString join(const QString& role, const QString& client, const QString& password = {}) {
        say(CallProtocol::join, {{"role", role}, {"client", client}, {"password", password}});
        const QVariantMap reply = hear(CallProtocol::reply).value_or(QVariantMap());
        return reply["response"].toMap().value("reason", reply["status"]).toString();
    }
    void say(const QString& event, const QVariantMap& payload = {}) {
        socket.sendText(CallMessage{topic_, event, payload}.json());
    }
    // The next of that kind; what came before it is passed over.
    std::optional<QVariantMap> hear(const QString& event) {
        std::optional<QVariantMap> found;
        spinUntil(
            [&] {
                while (!found && !heard_->messages.isEmpty())
                    if (const CallMessage next = heard_->messages.takeFirst(); next.event == event)
                        found = next.payload;
                return found || heard_->isClosed;
            },
            60'000);
        return found;
    }
    bool isSentAway() const {
        return spinUntil([this] { return heard_->isClosed; }, 30'000);
    }

    WebSocket socket;

private:
    struct Heard {
        QList<CallMessage> messages;
        bool isClosed = false;
    };
    const QString topic_;
    const std::shared_ptr<Heard> heard_ = std::make_shared<Heard>();
};

} // namespace vela::testing
