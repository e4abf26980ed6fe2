#include "libs/mediawriters/rtmp/RtmpSocket.h"

#include "platform/net/Connecting.h"
#include "platform/threads/Queue.h"

#include <cerrno>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vela {

namespace {

// What a server may take to begin a secure connection. One that speaks plainly says nothing at all.
constexpr Seconds securingTime{5};
// What the system may hold unsent. With more, a slow network would show up here late.
constexpr int unsentLimit = 32 * 1024;

} // namespace

RtmpSocket::RtmpSocket() : wakeUp_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

RtmpSocket::~RtmpSocket() {
    close();
    ::close(wakeUp_);
}

void RtmpSocket::close() {
    if (tls_) SSL_shutdown(tls_);
    SSL_free(std::exchange(tls_, nullptr));
    SSL_CTX_free(std::exchange(context_, nullptr));
    if (socket_ >= 0) ::close(std::exchange(socket_, -1));
}

void RtmpSocket::wake() {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(wakeUp_, &one, sizeof one); // full means awake already
}

void RtmpSocket::cancel() {
    isCancelled_ = true;
    wake();
}

void RtmpSocket::wait(bool forWriting, Clock::time_point deadline) {
    if (isCancelled_) return;
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    pollfd events[] = {{wakeUp_, POLLIN, 0}, {socket_, short(POLLIN | (forWriting || wantsRoom_ ? POLLOUT : 0)), 0}};
    poll(events, 2, int(std::clamp<int64_t>(rest, 0, 60000)));
    uint64_t count;
    [[maybe_unused]] const ssize_t got = ::read(wakeUp_, &count, sizeof count);
}

Result<void> RtmpSocket::connect(const RtmpAddress& address, Clock::time_point deadline) {
    close();
    place_ = address.place();
    auto reached = reach(address, deadline);
    return reached && address.isSecure ? secure(address, deadline) : reached;
}

Result<void> RtmpSocket::reach(const RtmpAddress& address, Clock::time_point deadline) {
    const auto isOver = [&] { return isCancelled_ || Clock::now() >= deadline; };
    bool isUnknown = false;
    const auto addresses = addressesOf(address.host, address.port, isOver, &isUnknown);
    if (addresses.empty() && !isCancelled_)
        return rtmpError(isUnknown ? RtmpFailure::Unreachable : RtmpFailure::NoWay,
                         QStringLiteral("There is no server named %1, or no network").arg(address.host));
    const Result<int> connected = connectToFirst(addresses, isOver);
    if (isCancelled_ && !connected) return rtmpError(RtmpFailure::Cancelled, QStringLiteral("The stream was stopped"));
    if (!connected && connected.error().is(PosixErrorDomain, ETIMEDOUT))
        return rtmpError(RtmpFailure::NoWay, QStringLiteral("The server %1 does not answer").arg(address.place()));
    if (!connected)
        return rtmpError(connected.error().code() == ECONNREFUSED ? RtmpFailure::Unreachable : RtmpFailure::NoWay,
                         QStringLiteral("Cannot reach the server %1: %2")
                             .arg(address.place(), qt_error_string(connected.error().code())));
    socket_ = *connected;
    const int yes = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    setsockopt(socket_, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &unsentLimit, sizeof unsentLimit);
    return {};
}

Result<void> RtmpSocket::secure(const RtmpAddress& address, Clock::time_point deadline) {
    deadline = std::min(deadline, Clock::now() + clockSpan(securingTime));
    const Error speaksPlainly = rtmpError(RtmpFailure::Unreachable,
                                          QStringLiteral("The server %1 does not answer with a secure connection. Does "
                                                         "its address begin with \"rtmp:\"?")
                                              .arg(address.place()));
    context_ = SSL_CTX_new(TLS_client_method());
    if (context_) {
        SSL_CTX_set_min_proto_version(context_, TLS1_2_VERSION);
        SSL_CTX_set_default_verify_paths(context_);
        SSL_CTX_set_verify(context_, SSL_VERIFY_PEER, nullptr);
        SSL_CTX_set_mode(context_, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
        tls_ = SSL_new(context_);
    }
    const QByteArray host = address.host.toUtf8();
    X509_VERIFY_PARAM* checks = tls_ ? SSL_get0_param(tls_) : nullptr;
    // One of the two must hold, or any valid certificate would do.
    const bool isIp = checks && X509_VERIFY_PARAM_set1_ip_asc(checks, host) == 1;
    if (!checks ||
        (!isIp && (SSL_set1_host(tls_, host) != 1 || SSL_set_tlsext_host_name(tls_, host.constData()) != 1)) ||
        SSL_set_fd(tls_, socket_) != 1)
        return rtmpError(RtmpFailure::CertificateRefused, QStringLiteral("Cannot make a secure connection"));
    for (;;) {
        ERR_clear_error();
        const int status = SSL_connect(tls_);
        if (status == 1) return {};
        const int reason = SSL_get_error(tls_, status);
        if (reason != SSL_ERROR_WANT_READ && reason != SSL_ERROR_WANT_WRITE) break;
        if (isCancelled_) return rtmpError(RtmpFailure::Cancelled, QStringLiteral("The stream was stopped"));
        if (Clock::now() >= deadline) return speaksPlainly;
        wantsRoom_ = reason == SSL_ERROR_WANT_WRITE;
        wait(false, deadline);
    }
    const long verdict = SSL_get_verify_result(tls_);
    if (verdict == X509_V_OK) return speaksPlainly;
    return rtmpError(RtmpFailure::CertificateRefused,
                     QStringLiteral("The server %1 cannot prove who it is: %2")
                         .arg(address.place(), QString::fromUtf8(X509_verify_cert_error_string(verdict))));
}

Error RtmpSocket::lost() const {
    return rtmpError(RtmpFailure::ConnectionLost, QStringLiteral("The connection to %1 was lost").arg(place_));
}

Result<QByteArray> RtmpSocket::read() {
    QByteArray bytes(16384, Qt::Uninitialized);
    if (tls_) {
        ERR_clear_error();
        wantsRoom_ = false;
        const int count = SSL_read(tls_, bytes.data(), int(bytes.size()));
        if (count > 0) return bytes.left(count);
        const int reason = SSL_get_error(tls_, count);
        wantsRoom_ = reason == SSL_ERROR_WANT_WRITE;
        if (wantsRoom_ || reason == SSL_ERROR_WANT_READ) return QByteArray();
        return lost();
    }
    const ssize_t count = recv(socket_, bytes.data(), size_t(bytes.size()), 0);
    if (count > 0) return bytes.left(count);
    return count < 0 && (errno == EAGAIN || errno == EINTR) ? Result<QByteArray>(QByteArray()) : lost();
}

Result<qsizetype> RtmpSocket::write(QByteArrayView bytes) {
    // Not more than the system sends at once, so that it is known what is still waiting.
    bytes = bytes.first(std::min<qsizetype>(bytes.size(), unsentLimit / 2));
    pollfd room{socket_, POLLOUT, 0};
    if (bytes.isEmpty() || poll(&room, 1, 0) <= 0) return qsizetype(0);
    if (tls_) {
        ERR_clear_error();
        const int count = SSL_write(tls_, bytes.data(), int(bytes.size()));
        if (count > 0) return qsizetype(count);
        const int reason = SSL_get_error(tls_, count);
        if (reason == SSL_ERROR_WANT_WRITE || reason == SSL_ERROR_WANT_READ) return qsizetype(0);
        return lost();
    }
    const ssize_t count = send(socket_, bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
    if (count >= 0) return qsizetype(count);
    return errno == EAGAIN || errno == EINTR ? Result<qsizetype>(qsizetype(0)) : lost();
}

void RtmpSocket::finishWriting() {
    if (tls_) SSL_shutdown(tls_);
    shutdown(socket_, SHUT_WR);
}

} // namespace vela
