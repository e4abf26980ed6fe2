#pragma once

#include "platform/net/sockets/HttpListener.h"
#include "platform/net/sockets/HttpRequestReader.h"

namespace vela {

// A client's connection: reads a request, has it answered, then reads the next. It keeps itself until it is closed.
class HttpConnection : public std::enable_shared_from_this<HttpConnection> {
public:
    HttpConnection(std::shared_ptr<HttpListener> listener, std::shared_ptr<Transport> transport);

    // A connection for which there is no room gets 503.
    void start(bool hasRoom);

    // Answers the request that was handed out, by one of four calls.
    void send(const HttpServerAnswer& answer);
    void refuse(int status);
    void beginStream(int status, HttpHeaders headers, Block closed);
    void upgrade(const std::shared_ptr<WebSocketSession>& session);

    void writeStream(const QByteArray& bytes, Block written);
    void endStream();

private:
    enum class Phase { Idle, Reading, Answering, Streaming, Ending, Closed };
    struct Piece {
        QByteArray bytes;
        Block written;
    };

    void awaitRequest();
    void receive();
    void readRequest();
    QByteArray head(int status, HttpHeaders headers) const;
    void write(QByteArray bytes, Block written = {});
    void writeNext();
    void end();
    void closeAfter(asio::steady_timer& timer, Seconds delay);
    void close();

    const std::shared_ptr<HttpListener> listener_;
    std::shared_ptr<Transport> transport_;
    Phase phase_ = Phase::Idle;
    asio::steady_timer readDeadline_{socketContext()}, writeDeadline_{socketContext()};
    std::array<char, 16 << 10> arriving_;
    QByteArray unread_;
    bool isReceiving_ = false;
    std::optional<HttpRequestReader> reader_;
    bool mayContinue_ = false, keepsAlive_ = false, isHttp11_ = true, wantsBody_ = true;
    HttpHeaders requestHeaders_;
    std::deque<Piece> unwritten_;
    qsizetype writtenOfFirst_ = 0;
    Block streamClosed_;
};

} // namespace vela
