// What the network sends to remote control. After each input the server must still answer.
#include "Spoiler.h"
#include "app/remote/tests/RemoteTest.h"

#include <arpa/inet.h>
#include <future>
#include <sys/socket.h>
#include <unistd.h>

namespace vela::testing {
namespace {

// Sends the bytes, says that no more will come, and reads until the end or for a second.
void sendRaw(int port, const QByteArray& bytes) {
    const int client = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const timeval patience{1, 0};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    setsockopt(client, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
        (void)!send(client, bytes.data(), size_t(bytes.size()), MSG_NOSIGNAL);
        shutdown(client, SHUT_WR);
        char answer[4096];
        for (int i = 0; i < 100 && recv(client, answer, sizeof answer, 0) > 0; ++i) {
        }
    }
    close(client);
}

struct BadRequests : RemoteTest {
    void SetUp() override {
        RemoteTest::SetUp();
        Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
        fillNewsShow(show);
        ask("POST", D + "/layer-sets", "{}");
        ask("POST", D + "/output-destinations",
            R"({"output-destination-type": "com.nemba.velaCast.outputDestination.fileRecording"})");
        endTurn();
    }
    // Sixteen at once.
    void sendAll(const std::function<QByteArray()>& next) const {
        const int port = QUrl(httpUrlForEndpoint("/")).port();
        std::vector<std::future<void>> clients;
        for (int i = 0; i < 16; ++i) clients.push_back(std::async(std::launch::async, sendRaw, port, next()));
        const auto isDone = [](auto& client) {
            return client.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        };
        ASSERT_TRUE(spinUntil([&] { return std::all_of(clients.begin(), clients.end(), isDone); }, 60'000));
    }
    static void expectAnswer() { EXPECT_EQ(get("/api/v1/documents").status, 200); }
};

TEST_F(BadRequests, Http) {
    const QByteArray D = this->D.toUtf8();
    const QByteArrayList good{
        "GET " + D + "/layers?include=data.attributes&fields%5Battributes%5D=name HTTP/1.1\r\nHost: localhost\r\n\r\n",
        "GET " + D + "/picture?format=png&width=64 HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n",
        "GET /remote/index.html HTTP/1.1\r\nHost: localhost\r\nRange: bytes=0-9\r\nAccept-Encoding: gzip\r\n\r\n",
        "POST " + D + "/layer-sets HTTP/1.1\r\nHost: localhost\r\nContent-Length: 2\r\n\r\n{}",
        "PUT " + D +
            "/data-store/a HTTP/1.1\r\nHost: localhost\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\n\r\n"};
    const QByteArrayList words{"\r\n",
                               "%00",
                               "%2e%2e/",
                               "..",
                               "?",
                               "&",
                               "=",
                               "HTTP/1.1",
                               "Content-Length: 99999999999",
                               "Transfer-Encoding: chunked",
                               "Host: 127.0.0.1",
                               "update={}",
                               "width=99999999"};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        sendAll([&] { return spoiler.bytes(spoiler.oneOf(good), words); });
        expectAnswer();
    });
}

TEST_F(BadRequests, WebSocketFrames) {
    const QByteArray hello =
        "GET /api/v1/socket HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\nConnection: "
        "Upgrade\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";
    const auto frames = QByteArrayLiteral(
        "\x81\x82\0\0\0\0{}\x89\x80\0\0\0\0\x01\x81\0\0\0\0a\x80\x81\0\0\0\0b\x88\x82\0\0\0\0\x03\xe8");
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        sendAll([&] { return hello + spoiler.bytes(frames, {"\x82\xff\x7f\xff\xff\xff\xff\xff\xff\xff", "\x88"}); });
        expectAnswer();
    });
}

TEST_F(BadRequests, ValuesOfResources) {
    QVariantList resources;
    for (const char* kind : {"/layers", "/sources", "/output-destinations", "/layer-sets"})
        resources += get(D + kind)["data"].toList();
    const auto variant = at(resources, "0/links/self").toString() + "/variants";
    resources += get(variant)["data"].toList();
    ASSERT_GT(resources.size(), 7);
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const QVariantMap resource = spoiler.oneOf(resources).toMap();
        const QString path = at(resource, "links/self").toString();
        const auto body = writeJson(spoiler.tree(resource["attributes"]));
        if (!body) return; // not to be said in JSON
        const bool isNew = spoiler.below(8) == 0;
        EXPECT_LT(ask(isNew ? "POST" : "PATCH", isNew ? path.section('/', 0, -2) : path, *body).status, 500)
            << body->left(2000).toStdString();
        if (spoiler.below(20) == 0) show->undoManager()->undo();
    });
    expectAnswer();
}

TEST_F(BadRequests, ToolsForAgents) {
    const auto message = [](const QString& method, const QVariantMap& params) {
        return QVariantMap{{"jsonrpc", "2.0"}, {"id", 1}, {"method", method}, {"params", params}};
    };
    const QByteArray session =
        ask("POST", "/mcp", *writeJson(message("initialize", {}))).headers.value("Mcp-Session-Id");
    const auto send = [&](const QByteArray& body) { return ask("POST", "/mcp", body, {{"Mcp-Session-Id", session}}); };
    const Reply listed = send(*writeJson(message("tools/list", {})));
    const QString layer = at(get(D + "/layers")["data"], "0/id").toString();
    QVariantList good;
    for (const QVariant& tool : listed["result/tools"].toList()) {
        QVariantMap arguments;
        const QVariantMap properties = at(tool, "inputSchema/properties").toMap();
        for (const QString& key : properties.keys())
            arguments[key] = key == "documentID" ? show->identifier() : key == "layerID" ? layer : QString("1");
        good.append(message("tools/call", {{"name", at(tool, "name")}, {"arguments", arguments}}));
    }
    ASSERT_GT(good.size(), 20);
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        const auto body = writeJson(spoiler.tree(spoiler.oneOf(good)));
        EXPECT_TRUE(!body || send(*body).status < 500);
    });
    expectAnswer();
}

} // namespace
} // namespace vela::testing
