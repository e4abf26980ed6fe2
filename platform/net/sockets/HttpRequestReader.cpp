#include "platform/net/sockets/HttpRequestReader.h"

#include <utility> // Boost forgets it

#include <boost/beast/http/basic_parser.hpp>
#include <boost/beast/http/error.hpp>
#include <boost/beast/http/status.hpp>

namespace vela {

namespace http = boost::beast::http;

namespace {

using Text = boost::beast::string_view;
using Fault = boost::beast::error_code;

QByteArray bytesOf(Text text) {
    return {text.data(), qsizetype(text.size())};
}

} // namespace

class HttpRequestReader::Parser : public http::basic_parser<true> {
public:
    HttpServerRequest request;
    int version = 11;

private:
    void on_request_impl(http::verb, Text method, Text target, int sentVersion, Fault&) override {
        const size_t mark = target.find('?');
        request.method = bytesOf(method);
        request.path = bytesOf(target.substr(0, mark));
        if (mark != Text::npos) request.query = bytesOf(target.substr(mark + 1));
        version = sentVersion;
    }
    void on_field_impl(http::field, Text name, Text value, Fault&) override {
        if (!hasHead_) request.headers.add(bytesOf(name), value.empty() ? QByteArray("") : bytesOf(value));
    }
    void on_header_impl(Fault&) override { hasHead_ = true; }
    size_t on_body_impl(Text body, Fault&) override {
        request.body.append(body.data(), qsizetype(body.size()));
        return body.size();
    }
    size_t on_chunk_body_impl(uint64_t, Text body, Fault& fault) override { return on_body_impl(body, fault); }
    void on_chunk_header_impl(uint64_t, Text, Fault&) override {}
    void on_response_impl(int, Text, int, Fault&) override {}
    void on_body_init_impl(const boost::optional<uint64_t>&, Fault&) override {}
    void on_finish_impl(Fault&) override {}

    bool hasHead_ = false; // fields after the body are dropped
};

QString httpReason(int status) {
    return QString::fromLatin1(bytesOf(http::obsolete_reason(http::int_to_status(unsigned(status)))));
}

HttpRequestReader::HttpRequestReader(const HttpServerOptions& limits)
    : headLimit_(limits.headLimit), parser_(std::make_unique<Parser>()) {
    parser_->header_limit(uint32_t(limits.headLimit));
    parser_->body_limit(uint64_t(limits.bodyLimit));
}

HttpRequestReader::~HttpRequestReader() = default;

int HttpRequestReader::read(QByteArray& bytes) {
    while (!bytes.isEmpty() && !isComplete()) {
        const bool wasInHead = !hasHead();
        Fault fault;
        const auto used = qsizetype(parser_->put(boost::asio::const_buffer(bytes.constData(), bytes.size()), fault));
        bytes.remove(0, used);
        if (wasInHead) headSize_ += used;
        if (fault == http::error::header_limit || headSize_ > headLimit_) return 431;
        if (fault == http::error::body_limit) return 413;
        if (fault == http::error::need_more) return bytes.size() > headLimit_ ? 431 : 0; // a chunk's head, too
        if (fault) return 400;
    }
    // Nobody can tell where such a body ends.
    if (hasHead() && !parser_->chunked() && request().headers.contains("Transfer-Encoding")) return 400;
    return 0;
}

bool HttpRequestReader::hasHead() const {
    return parser_->is_header_done();
}

bool HttpRequestReader::isComplete() const {
    return parser_->is_done();
}

bool HttpRequestReader::keepsAlive() const {
    return parser_->keep_alive();
}

bool HttpRequestReader::isHttp11() const {
    return parser_->version >= 11;
}

HttpServerRequest& HttpRequestReader::request() {
    return parser_->request;
}

} // namespace vela
