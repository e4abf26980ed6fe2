#include "platform/net/HttpClient.h"
#include "platform/net/HttpServer.h"
#include "platform/net/NetworkStatus.h"
#include "platform/net/TlsTunnel.h"
#include "platform/testing/Testing.h"

#include <QProcess>
#include <QTemporaryDir>
#include <arpa/inet.h>
#include <deque>
#include <future>
#include <gmock/gmock.h>
#include <unistd.h>

using namespace vela;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using vela::testing::spinUntil;

namespace {

// A client that says exactly what it is told to.
class RawClient {
public:
    // Connects, and gives both ends the same address.
    explicit RawClient(int port, const QByteArray& first = {}, in_addr_t own = INADDR_LOOPBACK) {
        const sockaddr_in address{AF_INET, htons(port), {htonl(own)}};
        const timeval patience{20, 0};
        setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        isConnected = connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        say(first);
    }
    ~RawClient() { close(socket_); }
    void say(const QByteArray& bytes) { send(socket_, bytes.constData(), bytes.size(), MSG_NOSIGNAL); }
    // Without a text: until the server closes.
    std::string hear(const std::string& until = {}) {
        std::string heard;
        char piece[4096];
        while (until.empty() || heard.find(until) == std::string::npos) {
            const ssize_t count = recv(socket_, piece, sizeof piece, 0);
            if (count < 0 && errno == EAGAIN) return "still open";
            if (count <= 0) break;
            heard.append(piece, count);
        }
        return heard;
    }
    bool isConnected;

private:
    int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
};

void echo(const HttpServerRequest& request, const HttpResponder& responder) {
    if (request.path == "/throw") throw std::runtime_error("on purpose");
    responder.send({200, {}, request.pathParts().join('|').toUtf8() + ':' + request.body + '.'});
}

void echoSocket(const HttpServerRequest&, const HttpResponder& responder) {
    const Queue queue("echo");
    const auto socket = std::make_shared<WebSocket>();
    const auto message = [socket](const QByteArray& bytes, bool) { socket->sendText(bytes); };
    queue.sync([&] { *socket = responder.acceptWebSocket(queue, {.message = message}, {.messageSize = 100}); });
}

// What comes back for the message, or the code with which the socket ends.
QByteArray converse(const WebSocketRequest& request, const QByteArray& message) {
    std::promise<QByteArray> result;
    QByteArray heard;
    WebSocket socket;
    const Queue queue("client");
    const WebSocketHandlers handlers{
        .message = [&](const QByteArray& bytes, bool) { heard = bytes, socket.close(); },
        .closed =
            [&](const Error& error) { result.set_value(error ? QByteArray::number(qint64(error.code())) : heard); }};
    queue.sync([&] { socket = connectWebSocket(request, queue, handlers); });
    socket.sendText(message);
    const QByteArray answer = result.get_future().get();
    queue.sync([] {});
    return answer;
}

} // namespace

TEST(HttpServer, AnswersOrRefusesWhateverIsSent) {
    HttpServer server({.loopbackOnly = true, .headLimit = 1000, .bodyLimit = 10}, echo);
    const int port = *server.start(0);
    const QByteArray post = "POST /p HTTP/1.1\r\nConnection: close\r\n",
                     chunked = post + "Transfer-Encoding: chunked\r\n\r\n";
    const struct {
        QByteArray sent;
        const char *status, *end;
    } cases[] = {
        {"GET /a%2Fb/c/?q HTTP/1.0\r\n\r\n", "200", "a/b|c:."},
        {"GET /1 HTTP/1.1\r\n\r\nGET /2 HTTP/1.0\r\n\r\n", "200", "2:."},
        {"HEAD /a HTTP/1.0\r\n\r\n", "200", "\r\n\r\n"},
        {post + "Content-Length: 10\r\n\r\n0123456789", "200", "p:0123456789."},
        {chunked + "2\r\nab\r\n1\r\nc\r\n0\r\n\r\n", "200", "p:abc."},
        {post + "Content-Length: 11\r\n\r\n", "413", ""},
        {chunked + "6\r\nabcdef\r\n6\r\nabcdef\r\n", "413", ""},
        {chunked + "1;" + QByteArray(5000, 'x'), "431", ""},
        {post + QByteArray("A: b\r\n").repeated(200) + "\r\n", "431", ""},
        {"GET /" + QByteArray(5000, 'x'), "431", ""},
        {post + "Transfer-Encoding: gzip\r\n\r\n", "400", ""},
        {post + "Content-Length: -1\r\n\r\n", "400", ""},
        {"\x16\x03\x01 nonsense\r\n\r\n", "400", ""},
        {"GET /throw HTTP/1.1\r\n\r\n", "500", ""},
    };
    for (const auto& [sent, status, end] : cases) {
        const std::string heard = RawClient(port, sent).hear();
        EXPECT_THAT(heard, StartsWith(std::string("HTTP/1.1 ") + status)) << sent.left(80).toStdString();
        EXPECT_THAT(heard, EndsWith(end));
    }

    RawClient asking(port, post + "Expect: 100-continue\r\nContent-Length: 1\r\n\r\n");
    EXPECT_EQ(asking.hear("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    asking.say("x");
    EXPECT_THAT(asking.hear(), EndsWith("p:x."));
}

TEST(HttpServer, ClosesWhatIsSlowAndRefusesTooMany) {
    HttpServer slow({.loopbackOnly = true, .requestTimeout = Seconds(0.05)}, echo);
    EXPECT_EQ(RawClient(*slow.start(0), "GET / HT").hear(), "");
    HttpServer idle({.loopbackOnly = true, .idleTimeout = Seconds(0.05)}, echo);
    EXPECT_EQ(RawClient(*idle.start(0)).hear(), "");

    HttpServer small({.loopbackOnly = true, .connectionLimit = 1}, echo);
    RawClient first(*small.start(0), "GET /a HTTP/1.1\r\n\r\n");
    first.hear("a:.");
    EXPECT_THAT(RawClient(small.port()).hear(), StartsWith("HTTP/1.1 503"));
    EXPECT_TRUE(HttpServer({}, echo).start(small.port()).error().is(PosixErrorDomain, EADDRINUSE));
}

TEST(HttpServer, OneMachineCannotTakeAllPlaces) {
    in_addr_t outer = 0;
    for (const NetworkInterface& each : networkInterfaces())
        for (const auto& address : each.addresses)
            if (!address.isIPv6 && each.kind != NetworkInterface::Loopback)
                outer = ntohl(inet_addr(address.text.toLatin1().constData()));
    if (!outer) GTEST_SKIP() << "This machine has no address but loopback.";
    HttpServer server({}, echo);
    const int port = *server.start(0);
    std::deque<RawClient> slow;
    for (int i = 0; i < 300; ++i) slow.emplace_back(port, "GET /slow HTTP/1.1\r\n", outer);
    const QByteArray request = "GET /a HTTP/1.1\r\nConnection: close\r\n\r\n";
    EXPECT_THAT(RawClient(port, request, outer).hear(), StartsWith("HTTP/1.1 503"));
    EXPECT_THAT(RawClient(port, request).hear(), EndsWith("a:."));
}

TEST(HttpServer, StopsWithoutWaitingForAHandler) {
    const auto entered = std::make_shared<std::promise<void>>();
    std::promise<void> release;
    HttpServer server({.loopbackOnly = true}, [entered, released = release.get_future().share()](auto&, auto&) {
        entered->set_value();
        released.wait();
    });
    RawClient client(*server.start(0), "GET / HTTP/1.1\r\n\r\n");
    entered->get_future().wait();
    server.stop();
    EXPECT_EQ(client.hear(), "");
    release.set_value();
}

TEST(HttpServer, StreamsUntilEitherSideEndsOrNothingMoves) {
    const auto closed = std::make_shared<std::atomic<int>>();
    HttpServer server({.loopbackOnly = true, .writeTimeout = Seconds(1)},
                      [closed](const HttpServerRequest& request, const HttpResponder& responder) {
                          const HttpOutlet outlet = responder.stream(200, {}, [closed] { ++*closed; });
                          outlet.write(request.path == "/huge" ? QByteArray(20 << 20, 'x') : QByteArray("one"));
                          if (request.path == "/ends") outlet.end();
                      });
    const int port = *server.start(0);
    EXPECT_THAT(RawClient(port, "GET /ends HTTP/1.1\r\n\r\n").hear(), EndsWith("\r\n\r\n3\r\none\r\n0\r\n\r\n"));
    EXPECT_THAT(RawClient(port, "GET / HTTP/1.1\r\n\r\n").hear("one"), HasSubstr("chunked"));
    const RawClient deaf(port, "GET /huge HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(spinUntil([&] { return *closed == 3; }));
}

TEST(WebSocket, CarriesMessagesWithinItsLimit) {
    HttpServer server({.loopbackOnly = true}, echoSocket), plain({.loopbackOnly = true}, echo);
    const QUrl url(QString("ws://localhost:%1/a?b").arg(*server.start(0)));
    EXPECT_EQ(converse({url}, "hello"), "hello");
    EXPECT_EQ(converse({url}, QByteArray(101, 'x')), "");
    EXPECT_EQ(converse({.url = url, .limits = {.unsentSize = 3}}, "hello").toInt(), UrlErrorDataLengthExceedsMaximum);
    EXPECT_EQ(converse({QUrl(QString("ws://127.0.0.1:%1").arg(*plain.start(0)))}, "").toInt(),
              UrlErrorBadServerResponse);
    EXPECT_EQ(converse({QUrl("ws://127.0.0.1:1")}, "").toInt(), UrlErrorCannotConnectToHost);
}

TEST(WebSocket, ClosesWhenAPingGetsNoAnswer) {
    HttpServer server({.loopbackOnly = true}, [](const HttpServerRequest&, const HttpResponder& responder) {
        responder.acceptWebSocket(Queue("socket"), {}, {.timeout = Seconds(0.3)});
    });
    RawClient client(*server.start(0),
                     "GET / HTTP/1.1\r\nHost: a\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                     "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    EXPECT_THAT(client.hear(), HasSubstr("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="));
}

static QByteArray certificateForLocalhost() {
    QProcess openssl;
    openssl.start("openssl", {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
                              "/CN=localhost", "-keyout", "-"});
    EXPECT_TRUE(openssl.waitForFinished());
    return openssl.readAllStandardOutput();
}

TEST(TlsTunnel, LeadsOnlyToAHostThatProvesWhoItIs) {
    const QByteArray pem = certificateForLocalhost();
    HttpServer server({.loopbackOnly = true, .certificate = pem, .key = pem}, echo);
    const int port = *server.start(0);
    const auto never = [] { return false; };
    EXPECT_THAT(TlsTunnel::open(Granted<QString>::ofProgram("localhost"), port, never)
                    .error()
                    .localizedDescription()
                    .toStdString(),
                HasSubstr("trust"));
    EXPECT_FALSE(TlsTunnel::open(Granted<QString>::ofProgram("127.0.0.1"), port, never, pem));
    const auto tunnel = TlsTunnel::open(Granted<QString>::ofProgram("localhost"), port, never, pem);
    ASSERT_TRUE(tunnel);
    const QByteArray body(100'000, 'x'); // more than fits at once
    RawClient client((*tunnel)->port(),
                     "POST / HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\nContent-Length: 100000\r\n\r\n" +
                         body);
    EXPECT_THAT(client.hear(), HasSubstr(body.toStdString()));
}

// A server runs for longer than a certificate lives.
TEST(HttpServer, ShowsItsRenewedCertificate) {
    const QByteArray former = certificateForLocalhost(), renewed = certificateForLocalhost();
    HttpServer server({.loopbackOnly = true, .certificate = former, .key = former}, echo);
    const int port = *server.start(0);
    EXPECT_FALSE(server.renewCertificate(renewed, former)) << "half of it was written";
    const auto isTrustedBy = [&](const QByteArray& pem) {
        return bool(TlsTunnel::open(
            Granted<QString>::ofProgram("localhost"), port, [] { return false; }, pem));
    };
    EXPECT_TRUE(isTrustedBy(former));
    EXPECT_TRUE(server.renewCertificate(renewed, renewed));
    EXPECT_TRUE(isTrustedBy(renewed));
    EXPECT_FALSE(isTrustedBy(former));
}

TEST(WebSocket, TrustsOnlyACertificateForItsHost) {
    const QByteArray pem = certificateForLocalhost();
    HttpServer server({.loopbackOnly = true, .certificate = pem, .key = pem}, echoSocket);
    const QString address = QString("wss://%2:%1").arg(*server.start(0));
    EXPECT_EQ(converse({.url = QUrl(address.arg("localhost")), .trustedCertificates = pem}, "hello"), "hello");
    EXPECT_EQ(converse({QUrl(address.arg("localhost"))}, "").toInt(), UrlErrorServerCertificateUntrusted);
    EXPECT_EQ(converse({.url = QUrl(address.arg("127.0.0.1")), .trustedCertificates = pem}, "").toInt(),
              UrlErrorServerCertificateUntrusted);
}
