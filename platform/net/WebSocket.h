#pragma once

#include "platform/net/HttpHeaders.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <QUrl>

namespace vela {

class WebSocketSession;

// Each may be empty.
struct WebSocketHandlers {
    Block opened;
    std::function<void(const QByteArray& message, bool isText)> message; // the peer waits when this is slower than it
    // Once, last, also when the socket never opened. The error is empty when either side closed it in good order, else
    // one of UrlErrorDomain (platform/net/HttpClient.h).
    std::function<void(const Error& error)> closed;
};

// Beyond any of these the socket is closed.
struct WebSocketLimits {
    qint64 messageSize = 1 << 20; // of one that comes in
    qint64 unsentSize = 4 << 20;
    Seconds timeout{30}; // for opening, for closing, and for the answer to the ping that follows so long a silence
};

// One end of a WebSocket. Copies name the same one, and dropping them all leaves it open. For any thread; nothing
// waits. What is sent before the socket has opened goes out then; after its end nothing happens.
class WebSocket {
public:
    WebSocket() = default;
    explicit WebSocket(std::weak_ptr<WebSocketSession> session) : session_(std::move(session)) {}

    void sendText(const QByteArray& utf8) const;
    // After all that was sent.
    void close(int code = 1000) const;

private:
    std::weak_ptr<WebSocketSession> session_;
};

struct WebSocketRequest {
    QUrl url; // "ws" or "wss"
    HttpHeaders headers;
    WebSocketLimits limits;
    QByteArray trustedCertificates; // as PEM, beside those of the system
};

// The handlers run on the queue, which must be a serial one.
WebSocket connectWebSocket(const WebSocketRequest& request, const Queue& queue, WebSocketHandlers handlers);

} // namespace vela
