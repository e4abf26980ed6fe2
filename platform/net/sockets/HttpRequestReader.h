#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// Makes one request of the bytes that arrive.
class HttpRequestReader {
public:
    explicit HttpRequestReader(const HttpServerOptions& limits);
    ~HttpRequestReader();

    // Takes what it can use from the front of the bytes. Answers 0, or the status with which the request is refused.
    int read(QByteArray& bytes);

    bool hasHead() const;
    bool isComplete() const;
    // With the head.
    bool keepsAlive() const;
    bool isHttp11() const;
    HttpServerRequest& request();

private:
    class Parser;
    const qint64 headLimit_;
    qint64 headSize_ = 0;
    std::unique_ptr<Parser> parser_;
};

} // namespace vela
