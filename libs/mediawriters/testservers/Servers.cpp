#include "libs/mediawriters/testservers/Servers.h"

#include "platform/testing/Ports.h"
#include "platform/testing/UnpackedServers.h"

#include "libs/mediawriters/rtmp/Amf0.h"

#include <QCryptographicHash>
#include <QFile>
#include <QUrlQuery>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vela {

namespace {

sockaddr_in loopback(int port) {
    return {.sin_family = AF_INET, .sin_port = htons(uint16_t(port)), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

int listenAt(int& port) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int small = 16384; // so that a sender notices soon when nobody reads
    setsockopt(listener, SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
    auto address = loopback(0);
    socklen_t size = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, 16);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    return listener;
}

int connectTo(int port) {
    const int to = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const auto address = loopback(port);
    if (connect(to, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return to;
    close(to);
    return -1;
}

bool writeAll(int socket, QByteArrayView bytes) {
    while (!bytes.isEmpty()) {
        const ssize_t count = send(socket, bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
        if (count <= 0) return false;
        bytes = bytes.sliced(count);
    }
    return true;
}

} // namespace

Listening::Listening(std::function<void(int, const std::atomic<bool>&)> serve) {
    listener_ = listenAt(port_);
    acceptor_ = std::thread([this, serve = std::move(serve)] {
        while (!isEnding_) {
            pollfd waiting{listener_, POLLIN, 0};
            if (poll(&waiting, 1, 20) <= 0) continue;
            const int socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
            threads_.emplace_back([this, serve, socket] {
                serve(socket, isEnding_);
                close(socket);
            });
        }
        for (auto& thread : threads_) thread.join();
    });
}

Listening::~Listening() {
    isEnding_ = true;
    acceptor_.join();
    close(listener_);
}

RtmpServer::RtmpServer(const QString& onPublish)
    : port_(testing::reservedPort()), securePort_(testing::reservedPort()) {
    QProcess openssl;
    openssl.start("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes",
                              "-days", "2", "-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost",
                              "-keyout", folder_.filePath("key.pem"), "-out", certificate()});
    openssl.waitForFinished();
    QFile file(folder_.filePath("nginx.conf"));
    EXPECT_TRUE(file.open(QFile::WriteOnly));
    const QString ask = onPublish.isEmpty() ? QString() : QStringLiteral("on_publish %1;").arg(onPublish);
    file.write(QStringLiteral("daemon off; master_process off; pid %1/pid; error_log %1/log info;\n"
                              "load_module %5/ngx_rtmp_module.so;\n"
                              "load_module %5/ngx_stream_module.so;\n"
                              "events { worker_connections 64; }\n"
                              "rtmp { access_log off; server { listen 127.0.0.1:%2; application live { live on; %4\n"
                              "    record all; record_path %1; record_suffix .flv; } } }\n"
                              "stream { server { listen 127.0.0.1:%3 ssl; proxy_pass 127.0.0.1:%2;\n"
                              "    ssl_certificate %1/certificate.pem; ssl_certificate_key %1/key.pem; } }\n")
                   .arg(folder_.path())
                   .arg(port_)
                   .arg(securePort_)
                   .arg(ask, testing::unpackedFile("usr/lib/nginx/modules"))
                   .toUtf8());
    file.close();
    process_.setProcessChannelMode(QProcess::ForwardedChannels);
    start();
}

void RtmpServer::start() {
    process_.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); }); // also when this program is killed
    process_.start(testing::unpackedFile("usr/sbin/nginx"),
                   {"-p", folder_.path(), "-c", folder_.filePath("nginx.conf"), "-e", folder_.filePath("log")});
    for (int i = 0; i < 6000; ++i) {
        if (const int socket = connectTo(securePort_); socket >= 0) {
            close(socket);
            return;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ADD_FAILURE() << "nginx does not start";
}

void RtmpServer::kill() {
    process_.kill();
    process_.waitForFinished();
}

RtmpServer::~RtmpServer() {
    kill();
    QFile log(folder_.filePath("log"));
    if (::testing::Test::HasFailure() && log.open(QFile::ReadOnly)) qInfo("%s", log.readAll().constData());
}

QString RtmpServer::recording(const QString& key) const {
    for (int i = 0; i < 6000; ++i) {
        QFile log(folder_.filePath("log"));
        const QByteArray lines = log.open(QFile::ReadOnly) ? log.readAll() : QByteArray();
        if (lines.lastIndexOf("deleteStream") > lines.lastIndexOf("publish: name")) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return folder_.filePath(key + ".flv");
}

Network::Network(int serverPort)
    : listening_(
          [this, serverPort](int client, const std::atomic<bool>& isEnding) { carry(client, serverPort, isEnding); }) {}

void Network::carry(int client, int serverPort, const std::atomic<bool>& isEnding) {
    const int server = connectTo(serverPort);
    char bytes[4096];
    double allowance = 0;
    while (!isEnding && !isCut) {
        constexpr double step = 10; // ms
        const int rate = bytesPerSecond;
        allowance = std::min(allowance + rate * step / 1000, std::max(rate * 0.05, 4096.0));
        const bool mayRead = rate > 0 && allowance >= 1;
        pollfd events[] = {{server, POLLIN, 0}, {client, short(mayRead ? POLLIN : 0), 0}};
        poll(events, 2, int(step));
        if (events[0].revents) {
            const ssize_t count = recv(server, bytes, sizeof bytes, 0);
            if (count <= 0 || !writeAll(client, {bytes, count})) break;
        }
        bool hasMore = events[1].revents & POLLIN;
        while (hasMore && allowance >= 1) {
            const ssize_t count = recv(client, bytes, size_t(std::min(allowance, double(sizeof bytes))), MSG_DONTWAIT);
            hasMore = count > 0;
            if (count == 0) goto end;
            if (hasMore && !writeAll(server, {bytes, count})) goto end;
            allowance -= double(std::max<ssize_t>(count, 0));
        }
        if (rate < 1 << 30) std::this_thread::sleep_for(std::chrono::milliseconds(int(step)));
    }
end:
    close(server);
}

LoginServer::LoginServer(QString user, QString password)
    : user_(std::move(user)),
      password_(std::move(password)),
      listening_([this](int socket, const std::atomic<bool>& isEnding) { serve(socket, isEnding); }) {}

QString LoginServer::refusal(const QString& application) const {
    const QString intro = QStringLiteral("[ AccessManager.Reject ] : [ authmod=adobe ] : ");
    const QUrlQuery given(application.section('?', 1));
    if (given.isEmpty()) return QStringLiteral("[ AccessManager.Reject ] : [ code=403 need auth; authmod=adobe ] : ");
    if (!given.hasQueryItem("response"))
        return intro + QStringLiteral("?reason=needauth&user=%1&salt=c2FsdA==&challenge=Y2hhbGw=&opaque=b3BhcXVl")
                           .arg(given.queryItemValue("user"));
    auto digest = [](const QString& text) {
        return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Md5).toBase64();
    };
    const QByteArray expected = digest(QString::fromLatin1(digest(user_ + "c2FsdA==" + password_)) + "b3BhcXVl" +
                                       given.queryItemValue("challenge"));
    return given.queryItemValue("response").toLatin1() == expected ? QString() : intro + "?reason=authfailed&opaque=x";
}

void LoginServer::serve(int socket, const std::atomic<bool>& isEnding) {
    RtmpMessageReader reader;
    QByteArray greeting;
    auto answer = [&](const QVariantList& values) {
        return writeAll(socket, rtmpChunks({RtmpMessage::Command, 0, 0, amf0(values)}, 128));
    };
    auto status = [](const char* level, const char* code, const QString& description) {
        return QVariantMap{{"level", level}, {"code", code}, {"description", description}};
    };
    while (!isEnding) {
        pollfd event{socket, POLLIN, 0};
        if (poll(&event, 1, 20) <= 0) continue;
        char bytes[65536];
        const ssize_t count = recv(socket, bytes, sizeof bytes, 0);
        if (count <= 0) return;
        if (greeting.size() < 3073) {
            const bool isFirst = greeting.size() < 1537;
            greeting.append(bytes, count);
            if (isFirst && greeting.size() >= 1537) writeAll(socket, greeting.left(1537) + greeting.mid(1, 1536));
            if (greeting.size() > 3073) reader.feed(QByteArrayView(greeting).sliced(3073));
        } else {
            EXPECT_TRUE(reader.feed({bytes, count}));
        }
        while (auto message = reader.next()) {
            if (message->type == RtmpMessage::Audio || message->type == RtmpMessage::Video) ++mediaMessages_;
            const QVariantList command =
                message->type == RtmpMessage::Command ? readAmf0(message->payload) : QVariantList();
            const QString name = command.value(0).toString();
            if (name == "connect") {
                const QString reason = refusal(command.value(2).toMap().value("app").toString());
                answer({reason.isEmpty() ? "_result" : "_error", 1, QVariant(),
                        status(reason.isEmpty() ? "status" : "error",
                               reason.isEmpty() ? "NetConnection.Connect.Success" : "NetConnection.Connect.Rejected",
                               reason)});
                if (!reason.isEmpty()) return;
            } else if (name == "createStream") {
                answer({"_result", command.value(1), QVariant(), 1});
            } else if (name == "publish") {
                answer({"onStatus", 0, QVariant(), status("status", "NetStream.Publish.Start", "")});
            }
        }
    }
}

} // namespace vela
