// A web server on loopback for tests.
#pragma once

#include <QByteArray>
#include <QList>
#include <QMap>
#include <QString>
#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace vela::testing {

// Hands each request to a function, which answers it as it likes: in order, slowly, halfway or never.
class LocalServer {
public:
    struct Request {
        QByteArray method, target, body;      // the target with its query
        QMap<QByteArray, QByteArray> headers; // names in lower case
    };

    // To the one who asked. Closed when the handler returns.
    class Client {
    public:
        // A whole answer.
        void answer(int status, const QByteArray& body = {}, const QList<QByteArray>& headers = {});
        // Bytes as they are; false when the client has gone.
        bool write(const QByteArray& bytes);
        // Waits until the client hangs up or the server ends.
        void waitForEnd();

    private:
        friend class LocalServer;
        Client(int socket, const std::atomic<bool>& isEnding) : socket_(socket), isEnding_(isEnding) {}
        bool read(Request& request);
        const int socket_;
        const std::atomic<bool>& isEnding_;
    };
    // Called on a thread for each connection.
    using Handler = std::function<void(const Request&, Client&)>;

    explicit LocalServer(Handler handler);
    ~LocalServer();
    LocalServer(const LocalServer&) = delete;

    // "http://127.0.0.1:port" and the path. `host` may be another name of this machine.
    QString url(const QString& path = {}, const QString& host = QStringLiteral("127.0.0.1")) const;
    int port() const { return port_; }
    QList<Request> requests() const;

private:
    void accept();
    void serve(int socket);

    const Handler handler_;
    int listener_ = -1, port_ = 0;
    std::atomic<bool> isEnding_{false};
    mutable std::mutex mutex_; // guards the next two
    QList<Request> requests_;
    std::vector<std::thread> connections_;
    std::thread acceptor_;
};

} // namespace vela::testing
