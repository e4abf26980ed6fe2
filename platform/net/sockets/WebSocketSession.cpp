#include "platform/net/sockets/WebSocketSession.h"

#include "platform/net/HttpClient.h"
#include "platform/threads/Guard.h"

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>

namespace vela {

namespace beast = boost::beast;
namespace websocket = beast::websocket;

namespace {

// A transport in the form that Beast asks of a stream.
struct BeastTransport {
    using executor_type = asio::io_context::executor_type;
    executor_type get_executor() const noexcept { return socketContext().get_executor(); }

    template <typename Buffers, typename Handler> void async_read_some(const Buffers& buffers, Handler&& handler) {
        asio::mutable_buffer first;
        for (const asio::mutable_buffer each : beast::buffers_range_ref(buffers)) {
            if (first.size() == 0) first = each;
        }
        transport.readSome(first, copyable(std::forward<Handler>(handler)));
    }
    template <typename Buffers, typename Handler> void async_write_some(const Buffers& buffers, Handler&& handler) {
        std::vector<asio::const_buffer> all;
        for (const asio::const_buffer each : beast::buffers_range_ref(buffers)) all.push_back(each);
        transport.writeSome(all, copyable(std::forward<Handler>(handler)));
    }
    template <typename Handler> static Transport::Done copyable(Handler&& handler) {
        return [kept = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler))](
                   ErrorCode error, size_t count) { (*kept)(error, count); };
    }

    Transport& transport;
};

void beast_close_socket(BeastTransport& stream) {
    stream.transport.close();
}

template <typename Handler> void async_teardown(beast::role_type, BeastTransport& stream, Handler&& handler) {
    stream.transport.close();
    onSocketThread(
        [kept = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler))] { (*kept)(ErrorCode()); });
}

int codeFor(ErrorCode error) {
    if (error == websocket::error::closed) return 0;
    if (error == beast::error::timeout) return UrlErrorTimedOut;
    if (error == websocket::error::message_too_big) return UrlErrorDataLengthExceedsMaximum;
    if (error == websocket::condition::handshake_failed) return UrlErrorBadServerResponse;
    return UrlErrorNetworkConnectionLost;
}

QString descriptionFor(int code) {
    switch (code) {
    case UrlErrorUnsupportedUrl:
        return QStringLiteral("The address is not that of a WebSocket.");
    case UrlErrorTimedOut:
        return QStringLiteral("The other side does not answer.");
    case UrlErrorCannotFindHost:
        return QStringLiteral("The server could not be found.");
    case UrlErrorCannotConnectToHost:
        return QStringLiteral("Could not connect to the server.");
    case UrlErrorBadServerResponse:
        return QStringLiteral("The connection was refused as a WebSocket.");
    case UrlErrorDataLengthExceedsMaximum:
        return QStringLiteral("There was too much data.");
    case UrlErrorSecureConnectionFailed:
        return QStringLiteral("A secure connection could not be made.");
    case UrlErrorServerCertificateUntrusted:
        return QStringLiteral("The server's certificate is not trusted.");
    default:
        return QStringLiteral("The connection was lost.");
    }
}

} // namespace

struct WebSocketSession::Stream {
    explicit Stream(Transport& transport) : socket(BeastTransport{transport}) {}
    websocket::stream<BeastTransport, false> socket;
    beast::flat_buffer arriving;
};

WebSocketSession::WebSocketSession(Queue queue, WebSocketHandlers handlers, const WebSocketLimits& limits)
    : queue_(std::move(queue)), handlers_(std::move(handlers)), limits_(limits) {}

WebSocketSession::~WebSocketSession() = default;

void WebSocketSession::use(std::shared_ptr<Transport> transport) {
    transport_ = std::move(transport);
    stream_ = std::make_unique<Stream>(*transport_);
    const auto timeout = steadyDuration(limits_.timeout);
    stream_->socket.set_option(websocket::stream_base::timeout{timeout, 2 * timeout, true}); // pings halfway
    stream_->socket.read_message_max(size_t(limits_.messageSize));
    stream_->socket.auto_fragment(false);
}

void WebSocketSession::accept(std::shared_ptr<Transport> transport, const HttpHeaders& headers) {
    if (!transport || isFinished_) return finish(UrlErrorNetworkConnectionLost);
    use(std::move(transport));
    websocket::request_type request(beast::http::verb::get, "/", 11);
    for (const char* name : {"Host", "Connection", "Upgrade", "Sec-WebSocket-Key", "Sec-WebSocket-Version"}) {
        if (headers.contains(name)) request.set(name, headers.value(name).left(1024).toStdString());
    }
    stream_->socket.set_option(websocket::stream_base::decorator(
        [](websocket::response_type& answer) { answer.set(beast::http::field::server, "velaCast"); }));
    stream_->socket.async_accept(request, [self = shared_from_this()](ErrorCode error) { self->opened(error); });
}

void WebSocketSession::connect(const WebSocketRequest& request, const TlsContext& tls) {
    use(std::make_shared<Transport>());
    const auto self = shared_from_this();
    deadline_.expires_after(steadyDuration(limits_.timeout));
    deadline_.async_wait([self](ErrorCode error) {
        if (!error) self->finish(UrlErrorTimedOut);
    });
    const std::string host = request.url.host(QUrl::EncodeUnicode).toStdString();
    transport_->connect(host, request.url.port(tls ? 443 : 80), [=, this](ErrorCode error) {
        const bool isUnknown = error.category() == asio::error::get_netdb_category();
        if (error) return self->finish(isUnknown ? UrlErrorCannotFindHost : UrlErrorCannotConnectToHost);
        if (!tls) return shakeHands(request);
        transport_->connectTls(tls, host, [=, this](ErrorCode tlsError) {
            if (!tlsError) return self->shakeHands(request);
            finish(transport_->hasUntrustedPeer() ? UrlErrorServerCertificateUntrusted
                                                  : UrlErrorSecureConnectionFailed);
        });
    });
}

void WebSocketSession::shakeHands(const WebSocketRequest& request) {
    if (isFinished_) return;
    stream_->socket.set_option(
        websocket::stream_base::decorator([headers = request.headers](websocket::request_type& head) {
            head.set(beast::http::field::user_agent, "velaCast");
            for (const auto& [name, value] : headers) {
                head.set(name.simplified().toStdString(), value.simplified().toStdString());
            }
        }));
    const QUrl url = request.url.adjusted(QUrl::RemoveUserInfo);
    QString target = url.path().isEmpty() ? QStringLiteral("/") : url.path(QUrl::FullyEncoded);
    if (url.hasQuery()) target += '?' + url.query(QUrl::FullyEncoded);
    stream_->socket.async_handshake(url.authority(QUrl::FullyEncoded).toStdString(), target.toStdString(),
                                    [self = shared_from_this()](ErrorCode error) { self->opened(error); });
}

void WebSocketSession::opened(ErrorCode error) {
    if (error || isFinished_) return finish(codeFor(error));
    isOpen_ = true;
    if (!closeCode_) deadline_.cancel();
    if (handlers_.opened) queue_.async(handlers_.opened);
    read();
    writeNext();
}

void WebSocketSession::read() {
    if (isFinished_) return;
    stream_->socket.async_read(stream_->arriving, [this, self = shared_from_this()](ErrorCode error, size_t count) {
        const bool isClosing = closeCode_ && unsent_.empty() && error == asio::error::operation_aborted;
        if (error || isFinished_) return finish(isClosing ? 0 : codeFor(error));
        const QByteArray bytes(static_cast<const char*>(stream_->arriving.data().data()), qsizetype(count));
        stream_->arriving.clear();
        if (!handlers_.message) return read();
        queue_.async([self, bytes, isText = stream_->socket.got_text()] {
            runGuarded([&] { self->handlers_.message(bytes, isText); }, QStringLiteral("a handler of a WebSocket"));
            onSocketThread([self] { self->read(); });
        });
    });
}

void WebSocketSession::send(const QByteArray& utf8) {
    if (isFinished_ || closeCode_) return;
    unsentSize_ += utf8.size();
    if (unsentSize_ > limits_.unsentSize) return finish(UrlErrorDataLengthExceedsMaximum);
    unsent_.push_back(utf8);
    writeNext();
}

void WebSocketSession::close(int code) {
    if (!isOpen_ && unsent_.empty()) return finish(0);
    if (!closeCode_) {
        closeCode_ = code;
        // When both sides close at once, Beast sometimes waits for ever.
        deadline_.expires_after(steadyDuration(limits_.timeout));
        deadline_.async_wait([self = shared_from_this()](ErrorCode error) {
            if (!error) self->finish(0);
        });
    }
    writeNext();
}

void WebSocketSession::writeNext() {
    if (!isOpen_ || isWriting_ || isFinished_ || (unsent_.empty() && !closeCode_)) return;
    isWriting_ = true;
    const auto self = shared_from_this();
    if (unsent_.empty()) {
        return stream_->socket.async_close(websocket::close_reason(uint16_t(*closeCode_)),
                                           [self](ErrorCode) { self->finish(0); });
    }
    const QByteArray& message = unsent_.front();
    stream_->socket.async_write(asio::const_buffer(message.constData(), message.size()),
                                [this, self](ErrorCode error, size_t) {
                                    if (error) return finish(codeFor(error));
                                    unsentSize_ -= unsent_.front().size();
                                    unsent_.pop_front();
                                    isWriting_ = false;
                                    writeNext();
                                });
}

void WebSocketSession::finish(int errorCode) {
    if (std::exchange(isFinished_, true)) return;
    deadline_.cancel();
    if (transport_) transport_->close();
    // Frees the stream after the handlers that this ends have run: they hold the session, and it holds the stream.
    onSocketThread([self = shared_from_this()] { self->stream_.reset(); });
    if (!handlers_.closed) return;
    const Error error = errorCode ? Error::describing(UrlErrorDomain, errorCode, descriptionFor(errorCode)) : Error();
    queue_.async([closed = handlers_.closed, error] { closed(error); });
}

} // namespace vela
