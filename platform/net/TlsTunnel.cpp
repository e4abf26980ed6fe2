#include "platform/net/TlsTunnel.h"

#include "platform/net/sockets/Relay.h"
#include "platform/threads/HostClock.h"

#include <future>

namespace vela {

using asio::ip::tcp;

static Error failure(const QString& text) {
    return Error::describing(QStringLiteral("com.nemba.velacast.tls"), 1, text);
}

// Lives on the sockets' thread.
class TlsTunnel::Session : public std::enable_shared_from_this<Session> {
public:
    // The sentence that tells what is wrong; empty once the host is there.
    using Opened = std::function<void(const QString&)>;

    void connect(const QString& host, int port, const TlsContext& tls, const Opened& opened) {
        const std::string name = host.toStdString();
        const auto self = shared_from_this();
        relay_->far.connect(name, port, [self, host, name, tls, opened](ErrorCode error) {
            if (error) return opened("Cannot reach " + host + ": " + QString::fromStdString(error.message()) + '.');
            self->relay_->far.connectTls(tls, name, [self, host, opened](ErrorCode error) {
                if (error && self->relay_->far.hasUntrustedPeer())
                    return opened(host + " cannot prove who it is: This machine doesn't trust its certificate.");
                opened(error ? host + " does not answer with a secure connection." : QString());
            });
        });
    }

    // 0 when no port is to be had.
    int listen() {
        const int port = listenHere(acceptor_, 1);
        if (port == 0) return 0;
        acceptor_.async_wait(tcp::acceptor::wait_read, [self = shared_from_this()](ErrorCode error) {
            const int client = error ? -1 : accept4(self->acceptor_.native_handle(), nullptr, nullptr, SOCK_CLOEXEC);
            ErrorCode ignored;
            self->acceptor_.close(ignored);
            if (client < 0) return self->close();
            self->relay_->near.adopt(client);
            self->relay_->begin();
        });
        return port;
    }

    void close() {
        ErrorCode ignored;
        acceptor_.close(ignored);
        relay_->close();
    }

private:
    tcp::acceptor acceptor_{socketContext()};
    const std::shared_ptr<Relay> relay_ = std::make_shared<Relay>();
};

Result<std::unique_ptr<TlsTunnel>> TlsTunnel::open(const Granted<QString>& server, int port,
                                                   const std::function<bool()>& isCancelled,
                                                   const QByteArray& trusted) {
    const QString host = *server;
    constexpr double patience = 10; // s
    const TlsContext tls = tlsClientContext(trusted);
    if (!tls) return failure("The system's certificates cannot be read.");
    const std::shared_ptr<Session> session(new Session, [](Session* done) { onSocketThread([done] { delete done; }); });
    const auto answer = std::make_shared<std::promise<QString>>();
    auto opened = answer->get_future();
    onSocketThread(
        [=] { session->connect(host, port, tls, [answer](const QString& trouble) { answer->set_value(trouble); }); });
    for (const double end = hostSeconds() + patience;
         opened.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready;) {
        if (!isCancelled() && hostSeconds() < end) continue;
        onSocketThread([session] { session->close(); });
        return failure(host + " does not answer.");
    }
    if (const QString trouble = opened.get(); !trouble.isEmpty()) {
        onSocketThread([session] { session->close(); });
        return failure(trouble);
    }
    int nearPort = 0;
    onSocketThreadAndWait([&] { nearPort = session->listen(); });
    std::unique_ptr<TlsTunnel> tunnel(new TlsTunnel(session, nearPort));
    if (nearPort == 0) return failure("This machine has no free port.");
    return tunnel;
}

TlsTunnel::~TlsTunnel() {
    onSocketThread([session = session_] { session->close(); });
}

} // namespace vela
