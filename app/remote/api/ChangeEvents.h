#pragma once

#include "platform/net/WebSocket.h"

#include <map>

namespace vela {

class HttpResponder;
struct ApiObject;

// Tells the clients of the socket what is added to the shows, changed and removed. Without a client nothing is
// observed. Main thread; the messages are written on a queue.
class ChangeEvents {
public:
    static ChangeEvents& shared();

    // All that happens after this call reaches the client. With a heartbeat it hears something every 3 s, and so knows
    // when its way here is cut.
    void addClient(const HttpResponder& responder, bool wantsHeartbeat);
    // For a change that observers may not hear of.
    void objectMayHaveChanged(const ApiObject& object);

private:
    class Watch;

    void removeClient(int number);
    void send(const char* event, const QVariantMap& resource);

    const Queue queue_{QStringLiteral("ChangeEvents")};
    std::map<int, WebSocket> clients_;
    std::map<int, Timer> heartbeats_;
    int lastClient_ = 0;
    std::shared_ptr<Watch> root_;
};

} // namespace vela
