#pragma once

#include "platform/net/HttpServer.h"
#include "platform/net/sockets/Transport.h"

#include <boost/asio/steady_timer.hpp>
#include <deque>
#include <list>

namespace vela {

// One run of a server: its ports, its connections, and the requests that wait for a handler.
class HttpListener : public std::enable_shared_from_this<HttpListener> {
public:
    HttpListener(HttpServerOptions options, HttpServer::Handler handler);

    Result<int> listen(int port);
    void close();

    const HttpServerOptions& options() const { return options_; }
    const TlsContext& tls() const { return tls_; }
    void setTls(const TlsContext& tls) { tls_ = tls; }
    HttpServerAnswer refusal(int status) const;
    void handle(HttpServerRequest request, HttpResponder responder);

private:
    struct Port {
        asio::ip::tcp::acceptor acceptor{socketContext()};
        asio::steady_timer pause{socketContext()};
    };

    Result<int> open(bool isIPv6, int port);
    void awaitConnection(Port& port);
    void accept(Port& port);
    bool hasRoomFor(const QString& client) const;
    void runHandlers();

    const HttpServerOptions options_;
    const HttpServer::Handler handler_;
    const Queue queue_{QStringLiteral("HttpServer"), Queue::Concurrent};
    TlsContext tls_;
    std::list<Port> ports_;
    // WebSockets too. The client is empty for this machine.
    std::vector<std::pair<std::weak_ptr<Transport>, QString>> connections_, refused_;
    std::deque<std::pair<HttpServerRequest, HttpResponder>> waiting_;
    int running_ = 0;
    std::atomic<bool> isClosed_ = false;
};

} // namespace vela
