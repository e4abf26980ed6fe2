#include "platform/net/sockets/Transport.h"

#include "platform/net/Connecting.h"
#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <future>

namespace vela {

using asio::ip::tcp;

constexpr Seconds connectPatience(10); // a machine that is there answers within it, also on a line that loses much

asio::io_context& socketContext() {
    static asio::io_context* const context = [] { // never freed: its thread runs to the end of the process
        auto* made = new asio::io_context(1);
        startThread([made] {
            nameThread("Sockets");
            const auto work = asio::make_work_guard(*made);
            while (!runGuarded([made] { made->run(); }, QStringLiteral("the thread of the sockets"))) {
            }
        }).detach();
        return made;
    }();
    return *context;
}

void onSocketThread(Block block) {
    asio::post(socketContext(), std::move(block));
}

void onSocketThreadAndWait(const Block& block) {
    if (socketContext().get_executor().running_in_this_thread()) return block();
    const auto task = std::make_shared<std::packaged_task<void()>>(block);
    std::future<void> done = task->get_future();
    onSocketThread([task] { (*task)(); });
    done.get();
}

int listenHere(tcp::acceptor& acceptor, int backlog) {
    ErrorCode error;
    const tcp::endpoint any(asio::ip::address_v4::loopback(), 0);
    acceptor.open(any.protocol(), error);
    if (!error) acceptor.bind(any, error);
    if (!error) acceptor.listen(backlog, error);
    return error ? 0 : acceptor.local_endpoint(error).port();
}

namespace {

TlsContext newTlsContext(asio::ssl::context::method method) {
    auto context = std::make_shared<asio::ssl::context>(method);
    SSL_CTX_set_min_proto_version(context->native_handle(), TLS1_2_VERSION);
    return context;
}

asio::const_buffer bufferOf(const QByteArray& bytes) {
    return {bytes.constData(), size_t(bytes.size())};
}

} // namespace

TlsContext tlsServerContext(const QByteArray& certificate, const QByteArray& key) {
    const TlsContext context = newTlsContext(asio::ssl::context::tls_server);
    ErrorCode error;
    context->use_certificate_chain(bufferOf(certificate), error);
    if (!error) context->use_private_key(bufferOf(key), asio::ssl::context::pem, error);
    return error ? nullptr : context;
}

TlsContext tlsClientContext(const QByteArray& trustedCertificates) {
    const TlsContext context = newTlsContext(asio::ssl::context::tls_client);
    context->set_verify_mode(asio::ssl::verify_peer);
    ErrorCode error;
    context->set_default_verify_paths(error);
    if (!trustedCertificates.isEmpty()) context->add_certificate_authority(bufferOf(trustedCertificates), error);
    return error ? nullptr : context;
}

struct Transport::Tls {
    Tls(tcp::socket& socket, const TlsContext& context) : context(context), stream(socket, *context) {}
    TlsContext context;
    asio::ssl::stream<tcp::socket&> stream;
};

Transport::Transport() : socket_(socketContext()) {}

Transport::~Transport() = default;

void Transport::adopt(int descriptor) {
    int family = AF_INET;
    socklen_t size = sizeof family;
    getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &family, &size);
    ErrorCode error;
    socket_.assign(family == AF_INET6 ? tcp::v6() : tcp::v4(), descriptor, error);
    if (error) ::close(descriptor);
    socket_.set_option(tcp::no_delay(true), error);
    const tcp::endpoint peer = socket_.remote_endpoint(error);
    if (!error) peerAddress_ = QString::fromStdString(peer.address().to_string());
}

void Transport::connect(const std::string& host, int port, Opened opened) {
    const auto isOver = [isClosed = isClosed_, end = Clock::now() + clockSpan(connectPatience)] {
        return *isClosed || Clock::now() >= end;
    };
    Queue::global().async([this, host = QString::fromStdString(host), port, opened = std::move(opened), isOver] {
        const auto addresses = addressesOf(host, port, isOver);
        const Result<int> connected = connectToFirst(addresses, isOver);
        ErrorCode error;
        if (addresses.empty())
            error = asio::error::host_not_found;
        else if (!connected)
            error = {int(connected.error().code()), boost::system::system_category()};
        onSocketThread([this, connected, error, opened] {
            if (connected) adopt(*connected);
            if (connected && *isClosed_) close();
            opened(*isClosed_ ? asio::error::operation_aborted : error);
        });
    });
}

void Transport::acceptTls(const TlsContext& context, Opened opened) {
    tls_ = std::make_unique<Tls>(socket_, context);
    tls_->stream.async_handshake(asio::ssl::stream_base::server, std::move(opened));
}

void Transport::connectTls(const TlsContext& context, const std::string& host, Opened opened) {
    tls_ = std::make_unique<Tls>(socket_, context);
    SSL* ssl = tls_->stream.native_handle();
    if (!X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str())) {
        SSL_set_tlsext_host_name(ssl, host.c_str());
        if (!SSL_set1_host(ssl, host.c_str())) return opened(asio::error::invalid_argument);
    }
    tls_->stream.async_handshake(asio::ssl::stream_base::client, std::move(opened));
}

bool Transport::hasUntrustedPeer() const {
    return tls_ && SSL_get_verify_result(tls_->stream.native_handle()) != X509_V_OK;
}

void Transport::readSome(asio::mutable_buffer into, Done done) {
    tls_ ? tls_->stream.async_read_some(into, std::move(done)) : socket_.async_read_some(into, std::move(done));
}

void Transport::writeSome(const std::vector<asio::const_buffer>& from, Done done) {
    tls_ ? tls_->stream.async_write_some(from, std::move(done)) : socket_.async_write_some(from, std::move(done));
}

void Transport::limitUnsentBytes(int count) {
    setsockopt(socket_.native_handle(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &count, sizeof count);
}

void Transport::endSending() {
    ErrorCode ignored;
    socket_.shutdown(tcp::socket::shutdown_send, ignored);
}

void Transport::close() {
    *isClosed_ = true;
    ErrorCode ignored;
    socket_.close(ignored);
}

} // namespace vela
