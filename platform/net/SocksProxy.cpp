#include "platform/net/SocksProxy.h"

#include "platform/net/Connecting.h"
#include "platform/net/ThisMachine.h"
#include "platform/net/sockets/Relay.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QByteArray>
#include <arpa/inet.h>
#include <boost/asio/steady_timer.hpp>

namespace vela {

using asio::ip::tcp;

namespace {

using Permission = std::function<bool(int port)>;
enum Reply : char { Succeeded = 0, NotAllowed = 2, HostUnreachable = 4, UnknownCommand = 7 };

// A client, from its greeting to its connection. Lives on the sockets' thread.
class Session : public std::enable_shared_from_this<Session> {
public:
    static void begin(int client, const Queue& connections, const Permission& permission) {
        std::shared_ptr<Session>(new Session(client, connections, permission), [](Session* done) {
            onSocketThread([done] { delete done; });
        })->readOn();
    }

private:
    Session(int client, Queue connections, Permission permission)
        : connections_(std::move(connections)), isOpenHere_(std::move(permission)) {
        relay_->near.adopt(client);
    }

    void readOn() {
        relay_->near.readSome(asio::buffer(buffer_), [self = shared_from_this()](ErrorCode error, size_t count) {
            if (error) return;
            self->received_.append(self->buffer_.data(), qsizetype(count));
            self->isGreeted_ ? self->readRequest() : self->readGreeting();
        });
    }

    int byteAt(int index) const { return uint8_t(received_[index]); }

    void readGreeting() {
        if (received_.size() < 2 || received_.size() < 2 + byteAt(1)) return readOn();
        if (byteAt(0) != 5) return;
        received_.remove(0, 2 + byteAt(1));
        isGreeted_ = true;
        send({"\5\0", 2}, [self = shared_from_this()] { self->readOn(); });
    }

    // Version, command, 0, kind of address, address, port.
    void readRequest() {
        if (received_.size() < 5) return readOn();
        enum { IPv4 = 1, Name = 3, IPv6 = 4 };
        const int kind = byteAt(3), begin = kind == Name ? 5 : 4;
        const int length = kind == Name ? byteAt(4) : kind == IPv4 ? 4 : 16;
        if (received_.size() < begin + length + 2) return readOn();
        if (byteAt(1) != 1) return answer(UnknownCommand);
        const char* address = received_.constData() + begin;
        QString host = QString::fromUtf8(address, length);
        if (kind != Name) {
            char text[INET6_ADDRSTRLEN] = "";
            inet_ntop(kind == IPv4 ? AF_INET : AF_INET6, address, text, sizeof text);
            host = QString::fromLatin1(text);
        }
        const int port = byteAt(begin + length) << 8 | byteAt(begin + length + 1);
        connections_.async([self = shared_from_this(), host, port] { self->connect(host, port); });
    }

    // On another thread, since name servers and machines take their time. Who has none would keep a place from others:
    // the library opens few connections at once.
    void connect(const QString& host, int port) {
        const auto isOver = [end = Clock::now() + std::chrono::seconds(10)] { return Clock::now() >= end; };
        auto addresses = addressesOf(host, port, isOver);
        const bool isMeant = isThisMachine(host) && isOpenHere_(port);
        const auto isOwn = [](const HostAddress& address) { return isOwnAddress(address.text()); };
        const bool isKeptAway = !isMeant && std::erase_if(addresses, isOwn) > 0 && addresses.empty();
        if (isKeptAway)
            velaLog(LogSources, 2,
                    QStringLiteral("A web page was kept from %1, which leads to this computer").arg(host));
        const Result<int> connected = connectToFirst(addresses, isOver);
        onSocketThread([self = shared_from_this(), connected, isKeptAway] {
            if (connected) self->relay_->far.adopt(*connected);
            self->answer(connected ? Succeeded : isKeptAway ? NotAllowed : HostUnreachable);
        });
    }

    void answer(Reply reply) {
        const char text[] = {5, reply, 0, 1, 0, 0, 0, 0, 0, 0};
        send({text, sizeof text}, [self = shared_from_this(), reply] {
            if (reply == Succeeded) self->relay_->begin();
        });
    }

    void send(const QByteArray& text, Block then) {
        relay_->near.writeSome({asio::buffer(text.constData(), size_t(text.size()))},
                               [text, then](ErrorCode error, size_t) {
                                   if (!error) then();
                               });
    }

    const std::shared_ptr<Relay> relay_ = std::make_shared<Relay>();
    const Queue connections_;
    const Permission isOpenHere_;
    std::array<char, 512> buffer_;
    QByteArray received_;
    bool isGreeted_ = false;
};

} // namespace

// Lives on the sockets' thread.
class SocksProxy::Listener : public std::enable_shared_from_this<Listener> {
public:
    explicit Listener(Permission permission) : isOpenHere_(std::move(permission)) {}

    int listen() {
        const int port = listenHere(acceptor_, SOMAXCONN);
        if (port > 0) accept();
        return port;
    }

    void close() {
        ErrorCode ignored;
        acceptor_.close(ignored);
        pause_.cancel();
    }

private:
    void accept() {
        acceptor_.async_wait(tcp::acceptor::wait_read, [self = shared_from_this()](ErrorCode error) {
            if (error) return;
            const int client = accept4(self->acceptor_.native_handle(), nullptr, nullptr, SOCK_CLOEXEC);
            if (client >= 0) Session::begin(client, self->connections_, self->isOpenHere_);
            // After a failure the system gets time to free descriptors.
            self->pause_.expires_after(std::chrono::milliseconds(client < 0 ? 50 : 0));
            self->pause_.async_wait([self](ErrorCode error) {
                if (!error) self->accept();
            });
        });
    }

    const Permission isOpenHere_;
    const Queue connections_{QStringLiteral("SocksProxy"), Queue::Concurrent};
    tcp::acceptor acceptor_{socketContext()};
    asio::steady_timer pause_{socketContext()};
};

SocksProxy::SocksProxy(Permission isOpenHere) : listener_(std::make_shared<Listener>(std::move(isOpenHere))) {
    onSocketThreadAndWait([this] { port_ = listener_->listen(); });
}

SocksProxy::~SocksProxy() {
    onSocketThread([listener = listener_] { listener->close(); });
}

} // namespace vela
