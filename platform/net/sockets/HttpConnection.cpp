#include "platform/net/sockets/HttpConnection.h"

#include "platform/net/sockets/WebSocketSession.h"

namespace vela {

namespace {

// Closing with bytes unread would reset the connection and take the answer with it. So the client gets time to end.
constexpr Seconds Lingering{2};
// A stream that the client reads slowly should wait in its maker, where it can be thinned out, not in the system.
constexpr int UnsentStreamBytes = 16 << 10;

} // namespace

HttpConnection::HttpConnection(std::shared_ptr<HttpListener> listener, std::shared_ptr<Transport> transport)
    : listener_(std::move(listener)), transport_(std::move(transport)) {}

void HttpConnection::start(bool hasRoom) {
    const auto opened = [self = shared_from_this(), hasRoom](ErrorCode error) {
        if (error || self->phase_ == Phase::Closed) return self->close();
        hasRoom ? self->awaitRequest() : self->refuse(503);
    };
    if (!listener_->tls()) return opened({});
    closeAfter(readDeadline_, listener_->options().requestTimeout);
    transport_->acceptTls(listener_->tls(), opened);
}

void HttpConnection::awaitRequest() {
    phase_ = Phase::Idle;
    reader_.emplace(listener_->options());
    mayContinue_ = keepsAlive_ = false;
    wantsBody_ = true;
    closeAfter(readDeadline_, listener_->options().idleTimeout);
    unread_.isEmpty() ? receive() : readRequest();
}

void HttpConnection::receive() {
    if (std::exchange(isReceiving_, true)) return;
    transport_->readSome(asio::buffer(arriving_), [this, self = shared_from_this()](ErrorCode error, size_t count) {
        isReceiving_ = false;
        if (error || phase_ == Phase::Closed) return close();
        if (phase_ > Phase::Reading) return receive(); // only to learn when the client goes
        unread_.append(arriving_.data(), qsizetype(count));
        readRequest();
    });
}

void HttpConnection::readRequest() {
    if (std::exchange(phase_, Phase::Reading) == Phase::Idle) {
        closeAfter(readDeadline_, listener_->options().requestTimeout);
    }
    if (const int status = reader_->read(unread_)) return refuse(status);
    HttpServerRequest& request = reader_->request();
    if (!reader_->isComplete()) {
        if (reader_->hasHead() && !std::exchange(mayContinue_, true) &&
            request.headers.value("Expect").toLower() == "100-continue") {
            write("HTTP/1.1 100 Continue\r\n\r\n");
        }
        return receive();
    }
    phase_ = Phase::Answering;
    closeAfter(readDeadline_, std::chrono::hours(24)); // keeps the connection while its handler works
    keepsAlive_ = reader_->keepsAlive();
    isHttp11_ = reader_->isHttp11();
    wantsBody_ = request.method != "HEAD";
    requestHeaders_ = request.headers;
    request.peerAddress = transport_->peerAddress();
    listener_->handle(std::move(request), HttpResponder(weak_from_this()));
}

QByteArray HttpConnection::head(int status, HttpHeaders headers) const {
    if (!keepsAlive_ || !isHttp11_) headers.set("Connection", keepsAlive_ ? "keep-alive" : "close");
    QByteArray text = "HTTP/1.1 " + QByteArray::number(status) + ' ' + httpReason(status).toLatin1() + "\r\n";
    for (const auto& [name, value] : headers) {
        text += QByteArray(name + ": " + value).replace('\r', ' ').replace('\n', ' ').replace('\0', ' ') + "\r\n";
    }
    return text + "\r\n";
}

void HttpConnection::send(const HttpServerAnswer& answer) {
    if (phase_ == Phase::Closed) return;
    phase_ = Phase::Answering;
    const bool hasBody = answer.status != 204 && answer.status != 304;
    HttpHeaders headers = answer.headers;
    if (hasBody) headers.set("Content-Length", QByteArray::number(answer.body.size()));
    write(head(answer.status, headers) + (hasBody && wantsBody_ ? answer.body : QByteArray()),
          [this] { keepsAlive_ ? awaitRequest() : end(); });
}

void HttpConnection::refuse(int status) {
    keepsAlive_ = false;
    send(listener_->refusal(status));
}

void HttpConnection::beginStream(int status, HttpHeaders headers, Block closed) {
    if (phase_ == Phase::Closed) return closed ? closed() : void();
    phase_ = Phase::Streaming;
    streamClosed_ = std::move(closed);
    keepsAlive_ = false;
    readDeadline_.cancel();
    transport_->limitUnsentBytes(UnsentStreamBytes);
    if (isHttp11_) headers.set("Transfer-Encoding", "chunked");
    write(head(status, headers));
    receive();
}

void HttpConnection::writeStream(const QByteArray& bytes, Block written) {
    if (phase_ != Phase::Streaming) return;
    const bool isChunk = isHttp11_ && !bytes.isEmpty();
    write(isChunk ? QByteArray::number(bytes.size(), 16) + "\r\n" + bytes + "\r\n" : bytes, std::move(written));
}

void HttpConnection::endStream() {
    if (phase_ != Phase::Streaming) return;
    phase_ = Phase::Ending;
    write(isHttp11_ ? "0\r\n\r\n" : "", [this] { end(); });
}

void HttpConnection::upgrade(const std::shared_ptr<WebSocketSession>& session) {
    session->accept(std::exchange(transport_, nullptr), requestHeaders_);
    close();
}

void HttpConnection::write(QByteArray bytes, Block written) {
    unwritten_.push_back({std::move(bytes), std::move(written)});
    if (unwritten_.size() == 1) writeNext();
}

void HttpConnection::writeNext() {
    closeAfter(writeDeadline_, listener_->options().writeTimeout);
    const QByteArray& bytes = unwritten_.front().bytes;
    const asio::const_buffer rest(bytes.constData() + writtenOfFirst_, bytes.size() - writtenOfFirst_);
    transport_->writeSome({rest}, [this, self = shared_from_this()](ErrorCode error, size_t count) {
        if (error || phase_ == Phase::Closed) return close();
        writtenOfFirst_ += qsizetype(count);
        if (writtenOfFirst_ < unwritten_.front().bytes.size()) return writeNext();
        const Block written = std::move(unwritten_.front().written);
        unwritten_.pop_front();
        writtenOfFirst_ = 0;
        unwritten_.empty() ? void(writeDeadline_.cancel()) : writeNext();
        if (written) written();
    });
}

void HttpConnection::end() {
    phase_ = Phase::Ending;
    transport_->endSending();
    closeAfter(readDeadline_, Lingering);
    receive();
}

void HttpConnection::closeAfter(asio::steady_timer& timer, Seconds delay) {
    timer.expires_after(steadyDuration(delay));
    timer.async_wait([self = shared_from_this(), &timer](ErrorCode error) {
        if (!error && timer.expiry() <= std::chrono::steady_clock::now()) self->close();
    });
}

void HttpConnection::close() {
    if (std::exchange(phase_, Phase::Closed) == Phase::Closed) return;
    if (transport_) transport_->close();
    readDeadline_.cancel();
    writeDeadline_.cancel();
    if (streamClosed_) std::exchange(streamClosed_, {})();
}

} // namespace vela
