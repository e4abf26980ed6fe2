#include "platform/net/HttpServer.h"

#include "platform/net/sockets/HttpConnection.h"
#include "platform/net/sockets/WebSocketSession.h"

namespace vela {

QStringList HttpServerRequest::pathParts() const {
    QList<QByteArray> pieces = path.split('/');
    if (pieces.first().isEmpty()) pieces.removeFirst();
    if (!pieces.isEmpty() && pieces.last().isEmpty()) pieces.removeLast();
    QStringList parts;
    for (const QByteArray& piece : pieces) parts.append(QUrl::fromPercentEncoding(piece));
    return parts;
}

QList<std::pair<QString, QString>> HttpServerRequest::parameters() const {
    QList<std::pair<QString, QString>> all;
    for (QByteArray item : query.split('&')) {
        if (item.isEmpty()) continue;
        const qsizetype sign = item.replace('+', ' ').indexOf('=');
        all.append({QUrl::fromPercentEncoding(sign < 0 ? item : item.left(sign)),
                    sign < 0 ? QString() : QUrl::fromPercentEncoding(item.mid(sign + 1))});
    }
    return all;
}

std::optional<QString> HttpServerRequest::parameter(const QString& name) const {
    for (const auto& [key, value] : parameters()) {
        if (key == name) return value;
    }
    return {};
}

bool HttpServerRequest::asksForWebSocket() const {
    return method == "GET" && headers.value("Upgrade").toLower().contains("websocket") &&
           headers.value("Connection").toLower().contains("upgrade");
}

void HttpOutlet::write(const QByteArray& bytes, Block written) const {
    onSocketThread(connection_,
                   [bytes, written](HttpConnection& connection) { connection.writeStream(bytes, written); });
}

void HttpOutlet::end() const {
    onSocketThread(connection_, [](HttpConnection& connection) { connection.endStream(); });
}

struct HttpResponder::State {
    explicit State(std::weak_ptr<HttpConnection> connection) : connection(std::move(connection)) {}
    ~State() {
        if (!isAnswered) onSocketThread(connection, [](HttpConnection& each) { each.refuse(500); });
    }
    // The connection for the first answer, none for later ones.
    std::weak_ptr<HttpConnection> take() {
        return isAnswered.exchange(true) ? std::weak_ptr<HttpConnection>() : connection;
    }

    const std::weak_ptr<HttpConnection> connection;
    std::atomic<bool> isAnswered = false;
};

HttpResponder::HttpResponder(std::weak_ptr<HttpConnection> connection)
    : state_(std::make_shared<State>(std::move(connection))) {}

void HttpResponder::send(HttpServerAnswer answer) const {
    onSocketThread(state_->take(), [answer = std::move(answer)](HttpConnection& each) { each.send(answer); });
}

HttpOutlet HttpResponder::stream(int status, HttpHeaders headers, Block closed) const {
    const std::weak_ptr<HttpConnection> connection = state_->take();
    onSocketThread([=] {
        if (const auto kept = connection.lock()) return kept->beginStream(status, headers, closed);
        if (closed) closed();
    });
    return HttpOutlet(connection);
}

WebSocket HttpResponder::acceptWebSocket(const Queue& queue, WebSocketHandlers handlers,
                                         const WebSocketLimits& limits) const {
    const auto session = std::make_shared<WebSocketSession>(queue, std::move(handlers), limits);
    onSocketThread([session, connection = state_->take()] {
        const auto kept = connection.lock();
        kept ? kept->upgrade(session) : session->accept(nullptr, {});
    });
    return WebSocket(session);
}

HttpServer::HttpServer(HttpServerOptions options, Handler handler)
    : options_(std::move(options)), handler_(std::move(handler)) {}

HttpServer::~HttpServer() {
    stop();
}

Result<int> HttpServer::start(int port) {
    stop();
    Result<int> opened = 0;
    onSocketThreadAndWait([&] {
        listener_ = std::make_shared<HttpListener>(options_, handler_);
        opened = listener_->listen(port);
        port_ = opened.valueOr(0);
    });
    return opened;
}

bool HttpServer::renewCertificate(const QByteArray& certificate, const QByteArray& key) {
    const TlsContext tls = tlsServerContext(certificate, key);
    if (!tls) return false;
    onSocketThreadAndWait([&] {
        options_.certificate = certificate;
        options_.key = key;
        if (listener_) listener_->setTls(tls);
    });
    return true;
}

void HttpServer::stop() {
    onSocketThreadAndWait([this] {
        if (listener_) std::exchange(listener_, nullptr)->close();
        port_ = 0;
    });
}

} // namespace vela
