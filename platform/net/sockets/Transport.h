#pragma once

#include "platform/threads/Queue.h"

#include <utility> // Boost forgets it

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

namespace boost::asio::ssl {
class context;
}

namespace vela {

namespace asio = boost::asio;
using ErrorCode = boost::system::error_code;

// The thread that reads and writes for all servers and sockets. Nothing on it ever waits. All classes of this folder
// live on it.
asio::io_context& socketContext();
void onSocketThread(Block block);
// If the object is still there by then.
template <typename T, typename Function> void onSocketThread(const std::weak_ptr<T>& object, Function function) {
    onSocketThread([object, function = std::move(function)] {
        if (const auto kept = object.lock()) function(*kept);
    });
}
void onSocketThreadAndWait(const Block& block);
// Listens for this machine alone, and answers at which port; 0 when none is to be had.
int listenHere(asio::ip::tcp::acceptor& acceptor, int backlog);

inline std::chrono::steady_clock::duration steadyDuration(Seconds seconds) {
    return std::chrono::duration_cast<std::chrono::steady_clock::duration>(seconds);
}

using TlsContext = std::shared_ptr<asio::ssl::context>;
// Contexts for TLS, made of PEM; null when that can't be used.
TlsContext tlsServerContext(const QByteArray& certificate, const QByteArray& key);
TlsContext tlsClientContext(const QByteArray& trustedCertificates);

// A TCP connection, plain or with TLS. It is one type for both, so that what stands on it is compiled once.
class Transport {
public:
    using Done = std::function<void(ErrorCode error, size_t count)>;
    using Opened = std::function<void(ErrorCode error)>;

    Transport();
    ~Transport();

    // Takes over a connected socket.
    void adopt(int descriptor);
    // `opened` keeps the owner alive.
    void connect(const std::string& host, int port, Opened opened);
    void acceptTls(const TlsContext& context, Opened opened);
    // Fails unless the peer has a trusted certificate for the host.
    void connectTls(const TlsContext& context, const std::string& host, Opened opened);
    bool hasUntrustedPeer() const;

    void readSome(asio::mutable_buffer into, Done done);
    void writeSome(const std::vector<asio::const_buffer>& from, Done done);
    // Bounds what the system takes without having sent it.
    void limitUnsentBytes(int count);
    void endSending();
    // What is under way ends with an error.
    void close();
    // As it was when the socket was taken over; empty when the peer had gone by then.
    QString peerAddress() const { return peerAddress_; }

private:
    struct Tls;

    asio::ip::tcp::socket socket_;
    QString peerAddress_;
    std::unique_ptr<Tls> tls_;
    const std::shared_ptr<std::atomic<bool>> isClosed_ = std::make_shared<std::atomic<bool>>(false);
};

} // namespace vela
