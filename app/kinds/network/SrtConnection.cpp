#include "app/kinds/network/SrtConnection.h"

#include "platform/net/Connecting.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QMap>
#include <algorithm>
#include <mutex>
#include <srt/srt.h>

namespace vela {

namespace {

constexpr int connectTimeout = 3000, idleTimeout = 3000, moment = 50; // ms

Error failure(const QString& text) {
    return Error::describing(QStringLiteral("com.nemba.velacast.srt"), 1, text);
}

Error lastFailure(const QString& what) {
    return failure(what + ": " + srt_getlasterror_str() + '.');
}

// The library tells of a caller that it turns away only in its log, which names the listener by its number.
struct Listeners {
    std::mutex mutex;
    QMap<int, std::function<void(const QString&)>> refused;
};
Listeners& listeners() {
    static auto& all = *new Listeners;
    return all;
}

void hearLog(void*, int, const char*, int, const char*, const char* message) {
    const QString text = QString::fromUtf8(message).trimmed();
    velaLog(LogSources, 4, "SRT: " + text);
    const bool isAboutSecret = text.contains("BADSECRET") || text.contains("Agent declares encryption") ||
                               text.contains("Peer declares encryption");
    if (!isAboutSecret) return;
    std::lock_guard lock(listeners().mutex);
    for (const auto& refused : std::as_const(listeners().refused))
        refused("A caller was refused: Incorrect passphrase.");
}

int newPoll() {
    [[maybe_unused]] static const int started = [] {
        srt_setlogflags(SRT_LOGF_DISABLE_TIME | SRT_LOGF_DISABLE_THREADNAME | SRT_LOGF_DISABLE_EOL);
        srt_setloghandler(nullptr, hearLog);
        return srt_startup();
    }();
    return srt_epoll_create();
}

template <typename T> bool set(int socket, SRT_SOCKOPT option, T value) {
    return srt_setsockflag(socket, option, &value, sizeof value) == 0;
}

bool setText(int socket, SRT_SOCKOPT option, const QByteArray& text) {
    return text.isEmpty() || srt_setsockflag(socket, option, text.constData(), int(text.size())) == 0;
}

} // namespace

SrtConnection::SrtConnection() : poll_(newPoll()) {}

SrtConnection::~SrtConnection() {
    if (socket_ >= 0) srt_close(socket_);
    if (listener_ >= 0) srt_close(listener_);
    srt_epoll_release(poll_);
    std::lock_guard lock(listeners().mutex);
    listeners().refused.remove(listener_);
}

Result<void> SrtConnection::makeSocket(std::atomic<int>& socket, const SrtSettings& settings) {
    socket = srt_create_socket();
    const bool isSet = socket >= 0 && set(socket, SRTO_RCVSYN, false) && set(socket, SRTO_TSBPDMODE, true) &&
                       set(socket, SRTO_TLPKTDROP, true) && set(socket, SRTO_LATENCY, settings.latency) &&
                       set(socket, SRTO_CONNTIMEO, connectTimeout) && set(socket, SRTO_PEERIDLETIMEO, idleTimeout);
    if (!isSet) return lastFailure("Cannot set up SRT");
    if (!setText(socket, SRTO_PASSPHRASE, settings.passphrase.toUtf8()))
        return failure("The passphrase must have 10 to 79 characters.");
    return {};
}

Result<void> SrtConnection::call(const Granted<SrtSettings>& settings, const std::function<bool()>& isCancelled) {
    TRY(makeSocket(socket_, *settings));
    if (!setText(socket_, SRTO_STREAMID, settings->streamID.toUtf8())) return failure("The stream ID is too long.");
    const auto addresses = addressesOf(settings->host, settings->port, isCancelled);
    if (addresses.empty()) return failure("The host \"" + settings->host + "\" is not known.");
    // A name with both kinds of addresses is most often served by the older.
    const auto older = std::ranges::find(addresses, AF_INET, [](const auto& one) { return one.storage.ss_family; });
    const HostAddress& chosen = older == addresses.end() ? addresses.front() : *older;
    watch(socket_, SRT_EPOLL_OUT | SRT_EPOLL_ERR);
    const int status = srt_connect(socket_, chosen.get(), int(chosen.size));
    if (status < 0) return lastFailure("Cannot connect");
    while (srt_getsockstate(socket_) == SRTS_CONNECTING && srt_getrejectreason(socket_) == SRT_REJ_UNKNOWN &&
           !isCancelled())
        wait();
    watch(socket_, SRT_EPOLL_IN | SRT_EPOLL_ERR);
    if (srt_getsockstate(socket_) == SRTS_CONNECTED) return {};
    const int reason = srt_getrejectreason(socket_);
    if (reason == SRT_REJ_TIMEOUT || reason == SRT_REJ_UNKNOWN) return failure("Cannot connect: Nobody answers.");
    return failure(QStringLiteral("Cannot connect: %1.").arg(srt_rejectreason_str(reason)));
}

Result<void> SrtConnection::listen(const Granted<SrtSettings>& settings, std::function<void(const QString&)> refused) {
    streamID_ = settings->streamID.toUtf8();
    refused_ = std::move(refused);
    TRY(makeSocket(listener_, *settings));
    const auto admit = [](void* opaque, SRTSOCKET, int, const sockaddr*, const char* streamID) {
        const auto& self = *static_cast<SrtConnection*>(opaque);
        if (self.socket_ >= 0) return -1; // one sender at a time
        if (self.streamID_.isEmpty() || self.streamID_ == streamID) return 0;
        self.refused_("A caller was refused: Another stream ID.");
        return -1;
    };
    srt_listen_callback(listener_, admit, this);
    // The library holds a port for seconds after its last socket was closed. Whoever listens next in this program
    // shares it, but never two at a time.
    const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(uint16_t(settings->port))};
    if (srt_bind(listener_, reinterpret_cast<const sockaddr*>(&any), sizeof any) < 0 || srt_listen(listener_, 1) < 0)
        return failure(QStringLiteral("Cannot listen: Port %1 is in use or not allowed.").arg(settings->port));
    std::lock_guard lock(listeners().mutex);
    listeners().refused.insert(listener_, [this](const QString& why) {
        if (socket_ < 0) refused_(why);
    });
    return {};
}

Result<void> SrtConnection::accept(const std::function<bool()>& isCancelled) {
    if (socket_ >= 0) srt_close(socket_);
    rest_.clear();
    watch(listener_, SRT_EPOLL_IN | SRT_EPOLL_ERR);
    while ((socket_ = srt_accept(listener_, nullptr, nullptr)) < 0) {
        if (isCancelled()) return lastFailure("Cannot listen");
        wait();
    }
    watch(socket_, SRT_EPOLL_IN | SRT_EPOLL_ERR);
    return {};
}

void SrtConnection::watch(int socket, int events) {
    srt_epoll_clear_usocks(poll_);
    srt_epoll_add_usock(poll_, socket, &events);
}

void SrtConnection::wait() {
    SRT_EPOLL_EVENT event;
    srt_epoll_uwait(poll_, &event, 1, moment);
}

QString SrtConnection::peerAddress() const {
    HostAddress address;
    int size = sizeof address.storage;
    if (srt_getpeername(socket_, reinterpret_cast<sockaddr*>(&address.storage), &size) != 0) return {};
    address.size = socklen_t(size);
    return address.text();
}

std::optional<size_t> SrtConnection::read(std::span<uint8_t> into) {
    if (rest_.isEmpty()) {
        char packet[1500];
        const int size = srt_recvmsg(socket_, packet, sizeof packet);
        if (size < 0 && srt_getlasterror(nullptr) != SRT_EASYNCRCV) return std::nullopt;
        if (size > 0)
            rest_.append(packet, size);
        else
            wait();
    }
    const size_t count = std::min(into.size(), size_t(rest_.size()));
    std::copy_n(rest_.constData(), count, into.data());
    rest_.remove(0, qsizetype(count));
    return count;
}

} // namespace vela
