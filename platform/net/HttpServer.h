#pragma once

#include "platform/net/HttpHeaders.h"
#include "platform/net/WebSocket.h"

#include <QStringList>

// A web server. One thread reads and writes for all servers; handlers run on a queue and may answer later.
//
//     HttpServer server({.loopbackOnly = true}, [](const HttpServerRequest& request, const HttpResponder& responder) {
//         responder.send({200, {{"Content-Type", "text/plain"}}, "Hello"});
//     });
//     const Result<int> port = server.start(0);
//
// Nothing of a request is ever logged.

namespace vela {

class HttpConnection;
class HttpListener;

struct HttpServerRequest {
    QByteArray method = "GET";
    QByteArray path, query; // as they were sent, without the "?"
    HttpHeaders headers;
    QByteArray body;
    QString peerAddress;

    // The path, split and then decoded. A closing slash is ignored.
    QStringList pathParts() const;
    // The query's names and values, decoded, "+" being a blank.
    QList<std::pair<QString, QString>> parameters() const;
    // The first of that name.
    std::optional<QString> parameter(const QString& name) const;
    bool asksForWebSocket() const;
};

struct HttpServerAnswer {
    int status = 200;
    HttpHeaders headers; // the server adds those that tell the length and the fate of the connection
    QByteArray body;
};

// "Not Found" for 404.
QString httpReason(int status);

// The body of an answer that comes in pieces. Copies name the same one. For any thread.
class HttpOutlet {
public:
    HttpOutlet() = default;
    explicit HttpOutlet(std::weak_ptr<HttpConnection> connection) : connection_(std::move(connection)) {}
    // `written` is called when the system has taken the last byte, and never if the connection ends before. It runs on
    // the server's thread and must not wait.
    void write(const QByteArray& bytes, Block written = {}) const;
    // Ends body and connection after all that was written.
    void end() const;

private:
    std::weak_ptr<HttpConnection> connection_;
};

// Answers one request, from any thread and at any time; only the first answer counts. Copies name the same request.
// When the last goes without an answer, the client gets 500.
class HttpResponder {
public:
    explicit HttpResponder(std::weak_ptr<HttpConnection> connection);

    void send(HttpServerAnswer answer) const;
    // Sends the head. `closed` is called once, when the connection has ended, on the server's thread.
    HttpOutlet stream(int status, HttpHeaders headers, Block closed) const;
    // Makes a WebSocket of the connection. The handlers run on the queue, which must be a serial one.
    WebSocket acceptWebSocket(const Queue& queue, WebSocketHandlers handlers, const WebSocketLimits& limits = {}) const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

struct HttpServerOptions {
    bool loopbackOnly = false;   // else all addresses; IPv4 and IPv6 either way
    qint64 headLimit = 64 << 10; // 431 beyond it
    qint64 bodyLimit = 8 << 20;  // 413
    // 503 beyond it. No other machine gets more than a quarter of the places, and a quarter is kept for this one.
    int connectionLimit = 256;
    int handlerLimit = 8;        // that run at once; further requests wait
    Seconds requestTimeout{30};  // from a request's first byte to its last
    Seconds idleTimeout{60};     // between requests
    Seconds writeTimeout{30};    // without progress
    QByteArray certificate, key; // as PEM; with them the server speaks TLS alone
    // The answer for what the server refuses by itself: 400, 413, 431, 500 and 503. Runs on the server's thread.
    std::function<HttpServerAnswer(int status)> refusal;
};

class HttpServer {
public:
    // What a handler throws is logged.
    using Handler = std::function<void(const HttpServerRequest& request, const HttpResponder& responder)>;

    HttpServer(HttpServerOptions options, Handler handler);
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;
    ~HttpServer();

    // Listens on the port, or with 0 on a free one, and answers which it is. A port in use is EADDRINUSE of the POSIX
    // domain. A server that runs is stopped first.
    Result<int> start(int port);
    // Closes the port and all connections, sockets and streams too; an answer that was sent before has been handed to
    // the system as far as it takes it. Never waits for a handler, so one may still be running: handlers must own what
    // they use.
    void stop();
    // From the next connection on, for a server that speaks TLS. False when the two can't be used, and nothing changes.
    bool renewCertificate(const QByteArray& certificate, const QByteArray& key);
    // 0 while stopped.
    int port() const { return port_; }

private:
    HttpServerOptions options_;
    Handler handler_;
    std::shared_ptr<HttpListener> listener_;
    std::atomic<int> port_ = 0;
};

} // namespace vela
