#include "platform/net/WebSocket.h"

#include "platform/net/HttpClient.h"
#include "platform/net/sockets/WebSocketSession.h"

namespace vela {

void WebSocket::sendText(const QByteArray& utf8) const {
    onSocketThread(session_, [utf8](WebSocketSession& session) { session.send(utf8); });
}

void WebSocket::close(int code) const {
    onSocketThread(session_, [code](WebSocketSession& session) { session.close(code); });
}

WebSocket connectWebSocket(const WebSocketRequest& request, const Queue& queue, WebSocketHandlers handlers) {
    const auto session = std::make_shared<WebSocketSession>(queue, std::move(handlers), request.limits);
    const bool isSecure = request.url.scheme() == "wss";
    const TlsContext tls = isSecure ? tlsClientContext(request.trustedCertificates) : nullptr;
    onSocketThread([=] {
        if ((!isSecure && request.url.scheme() != "ws") || request.url.host().isEmpty()) {
            return session->finish(UrlErrorUnsupportedUrl);
        }
        isSecure && !tls ? session->finish(UrlErrorSecureConnectionFailed) : session->connect(request, tls);
    });
    return WebSocket(session);
}

} // namespace vela
