#include "platform/net/sockets/HttpListener.h"

#include "platform/net/ThisMachine.h"
#include "platform/net/sockets/HttpConnection.h"
#include "platform/threads/Guard.h"

#include <boost/asio/ip/v6_only.hpp>

namespace vela {

using asio::ip::tcp;

HttpListener::HttpListener(HttpServerOptions options, HttpServer::Handler handler)
    : options_(std::move(options)), handler_(std::move(handler)) {}

Result<int> HttpListener::listen(int port) {
    if (!options_.certificate.isEmpty()) {
        tls_ = tlsServerContext(options_.certificate, options_.key);
        if (!tls_) return posixError(EINVAL);
    }
    // The free port that IPv4 has given may be taken in IPv6. A machine without IPv6 is no fault.
    for (int triesLeft = port == 0 ? 16 : 1; triesLeft > 0; --triesLeft) {
        ports_.clear();
        const Result<int> opened = open(false, port);
        if (!opened) return opened;
        if (open(true, *opened).error().is(PosixErrorDomain, EADDRINUSE)) continue;
        for (Port& each : ports_) awaitConnection(each);
        return opened;
    }
    ports_.clear();
    return posixError(EADDRINUSE);
}

Result<int> HttpListener::open(bool isIPv6, int port) {
    tcp::endpoint endpoint(isIPv6 ? tcp::v6() : tcp::v4(), uint16_t(port));
    if (options_.loopbackOnly) endpoint.address(asio::ip::make_address(isIPv6 ? "::1" : "127.0.0.1"));
    const int descriptor = ::socket(endpoint.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (descriptor < 0) return posixError(errno);
    tcp::acceptor acceptor(socketContext(), endpoint.protocol(), descriptor);
    ErrorCode error;
    acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (isIPv6) acceptor.set_option(asio::ip::v6_only(true), error);
    acceptor.bind(endpoint, error);
    if (!error) acceptor.listen(SOMAXCONN, error);
    if (error) return posixError(error.value());
    return ports_.emplace_back(Port{.acceptor = std::move(acceptor)}).acceptor.local_endpoint().port();
}

void HttpListener::close() {
    isClosed_ = true;
    ports_.clear();
    for (const auto* list : {&connections_, &refused_}) {
        for (const auto& [each, client] : *list) {
            if (const auto transport = each.lock()) transport->close();
        }
    }
    waiting_.clear();
}

void HttpListener::awaitConnection(Port& port) {
    port.acceptor.async_wait(tcp::acceptor::wait_read, [self = shared_from_this(), &port](ErrorCode) {
        if (!self->isClosed_) self->accept(port);
    });
}

void HttpListener::accept(Port& port) {
    const int descriptor = accept4(port.acceptor.native_handle(), nullptr, nullptr, SOCK_CLOEXEC);
    if (descriptor < 0 && errno == EAGAIN) return awaitConnection(port);
    // Other events get their turn before the next connection. After a failure the system gets time to free descriptors.
    port.pause.expires_after(std::chrono::milliseconds(descriptor < 0 ? 50 : 0));
    port.pause.async_wait([self = shared_from_this(), &port](ErrorCode) {
        if (!self->isClosed_) self->accept(port);
    });
    if (descriptor < 0) return;

    const auto transport = std::make_shared<Transport>();
    transport->adopt(descriptor);
    if (transport->peerAddress().isEmpty()) return; // has hung up, and must not be taken for this machine
    for (auto* list : {&connections_, &refused_})
        std::erase_if(*list, [](const auto& each) { return each.first.expired(); });
    const QString client = clientAt(transport->peerAddress());
    const bool hasRoom = hasRoomFor(client);
    if (!hasRoom && std::ssize(refused_) >= options_.connectionLimit) return;
    (hasRoom ? connections_ : refused_).emplace_back(transport, client);
    std::make_shared<HttpConnection>(shared_from_this(), transport)->start(hasRoom);
}

bool HttpListener::hasRoomFor(const QString& client) const {
    const auto count = [this](auto&& isMeant) {
        return std::ranges::count_if(connections_, [&](const auto& each) { return isMeant(each.second); });
    };
    if (std::ssize(connections_) >= options_.connectionLimit) return false;
    if (client.isEmpty()) return true;
    const int quarter = std::max(options_.connectionLimit / 4, 1);
    return count([&](const QString& each) { return each == client; }) < quarter &&
           count([](const QString& each) { return !each.isEmpty(); }) < std::max(options_.connectionLimit - quarter, 1);
}

HttpServerAnswer HttpListener::refusal(int status) const {
    if (options_.refusal) return options_.refusal(status);
    return {status, {{"Content-Type", "text/plain"}}, httpReason(status).toUtf8()};
}

void HttpListener::handle(HttpServerRequest request, HttpResponder responder) {
    if (isClosed_) return;
    waiting_.emplace_back(std::move(request), std::move(responder));
    runHandlers();
}

void HttpListener::runHandlers() {
    for (; running_ < options_.handlerLimit && !waiting_.empty(); waiting_.pop_front()) {
        ++running_;
        queue_.async([self = shared_from_this(), job = std::move(waiting_.front())] {
            if (!self->isClosed_) {
                runGuarded([&] { self->handler_(job.first, job.second); }, QStringLiteral("a handler of the server"));
            }
            onSocketThread([self] {
                --self->running_;
                self->runHandlers();
            });
        });
    }
}

} // namespace vela
