#pragma once

#include "platform/net/WebSocket.h"
#include "platform/net/sockets/Transport.h"

#include <boost/asio/steady_timer.hpp>
#include <deque>

namespace vela {

// What stands behind a `WebSocket`, at either end. It keeps itself until it is closed.
class WebSocketSession : public std::enable_shared_from_this<WebSocketSession> {
public:
    WebSocketSession(Queue queue, WebSocketHandlers handlers, const WebSocketLimits& limits);
    ~WebSocketSession();

    // Answers the request that had these headers. Without a transport the client has gone already.
    void accept(std::shared_ptr<Transport> transport, const HttpHeaders& headers);
    void connect(const WebSocketRequest& request, const TlsContext& tls);

    void send(const QByteArray& utf8);
    void close(int code);
    // Ends at once, with that code of UrlErrorDomain or with 0 in good order.
    void finish(int errorCode);

private:
    struct Stream;

    void use(std::shared_ptr<Transport> transport);
    void shakeHands(const WebSocketRequest& request);
    void opened(ErrorCode error);
    void read();
    void writeNext();

    const Queue queue_;
    const WebSocketHandlers handlers_;
    const WebSocketLimits limits_;
    std::shared_ptr<Transport> transport_;
    std::unique_ptr<Stream> stream_;
    asio::steady_timer deadline_{socketContext()};
    std::deque<QByteArray> unsent_;
    qint64 unsentSize_ = 0;
    std::optional<int> closeCode_;
    bool isOpen_ = false, isWriting_ = false, isFinished_ = false;
};

} // namespace vela
