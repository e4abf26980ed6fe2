#include "platform/testing/LocalServer.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vela::testing {

LocalServer::LocalServer(Handler handler) : handler_(std::move(handler)) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 16);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    acceptor_ = std::thread([this] { accept(); });
}

LocalServer::~LocalServer() {
    isEnding_ = true;
    acceptor_.join();
    for (auto& connection : connections_) connection.join();
    close(listener_);
}

QString LocalServer::url(const QString& path, const QString& host) const {
    return QStringLiteral("http://%1:%2%3").arg(host).arg(port_).arg(path);
}

QList<LocalServer::Request> LocalServer::requests() const {
    std::lock_guard lock(mutex_);
    return requests_;
}

void LocalServer::accept() {
    while (!isEnding_) {
        pollfd waiting{listener_, POLLIN, 0};
        if (poll(&waiting, 1, 20) <= 0) continue;
        const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) continue;
        std::lock_guard lock(mutex_);
        connections_.emplace_back([this, socket] { serve(socket); });
    }
}

void LocalServer::serve(int socket) {
    Client client(socket, isEnding_);
    Request request;
    if (client.read(request)) {
        {
            std::lock_guard lock(mutex_);
            requests_.append(request);
        }
        handler_(request, client);
    }
    close(socket);
}

bool LocalServer::Client::read(Request& request) {
    QByteArray text;
    qsizetype headEnd = -1, length = 0;
    while (headEnd < 0 || text.size() < headEnd + 4 + length) {
        pollfd waiting{socket_, POLLIN, 0};
        if (isEnding_) return false;
        if (poll(&waiting, 1, 20) <= 0) continue;
        char piece[65536];
        const ssize_t count = recv(socket_, piece, sizeof piece, 0);
        if (count <= 0) return false;
        text.append(piece, count);
        if (headEnd >= 0) continue;
        headEnd = text.indexOf("\r\n\r\n");
        if (headEnd < 0) continue;
        const auto lines = text.left(headEnd).split('\n');
        const auto first = lines[0].trimmed().split(' ');
        request.method = first.value(0);
        request.target = first.value(1);
        for (const QByteArray& line : lines.mid(1))
            request.headers[line.left(line.indexOf(':')).toLower()] = line.mid(line.indexOf(':') + 1).trimmed();
        length = request.headers["content-length"].toLongLong();
    }
    request.body = text.mid(headEnd + 4, length);
    return true;
}

void LocalServer::Client::answer(int status, const QByteArray& body, const QList<QByteArray>& headers) {
    QByteArray text = "HTTP/1.1 " + QByteArray::number(status) +
                      " Answer\r\nConnection: close\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n";
    for (auto& header : headers) text += header + "\r\n";
    write(text + "\r\n" + body);
}

bool LocalServer::Client::write(const QByteArray& bytes) {
    for (qsizetype done = 0; done < bytes.size();) {
        pollfd waiting{socket_, POLLOUT, 0};
        if (isEnding_) return false;
        if (poll(&waiting, 1, 20) == 0) continue;
        const ssize_t count = send(socket_, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0) return false;
        done += count;
    }
    return true;
}

void LocalServer::Client::waitForEnd() {
    while (!isEnding_) {
        pollfd waiting{socket_, POLLIN, 0};
        char piece[1024];
        if (poll(&waiting, 1, 20) > 0 && recv(socket_, piece, sizeof piece, 0) <= 0) return;
    }
}

} // namespace vela::testing
