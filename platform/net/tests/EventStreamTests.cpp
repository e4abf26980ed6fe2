#include "platform/net/EventParser.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::LocalServer;
using vela::testing::spinUntil;

TEST(EventParser, FindsEventsWhereverThePiecesBreak) {
    struct {
        QByteArray bytes;
        QStringList events; // "id|name|data", "-" for null
    } cases[] = {
        {"data: a\n\n", {"-|-|a"}},
        {"\xEF\xBB\xBF"
         "data:a\r\ndata: b\r\n\r\ndata: c\r\r",
         {"-|-|a\nb", "-|-|c"}},
        {": hello\nid: 7\nevent: add\ndata\n\ndata: \xC3\xA4\n\n", {"7|add|", "7|-|\xC3\xA4"}},
        {"event: lonely\n\ndata: x\n\n", {"-|-|x"}},
        {"id: 1\ndata: x\n\nid\ndata: y\n\n", {"1|-|x", "|-|y"}},
        {"data: never finished\n", {}},
    };
    auto text = [](const QString& part) { return part.isNull() ? QStringLiteral("-") : part; };
    for (auto& [bytes, expected] : cases) {
        for (int piece : {1, 2, 3, 1000}) {
            EventParser parser;
            QStringList events;
            for (int at = 0; at < bytes.size(); at += piece) {
                EXPECT_TRUE(parser.parse(bytes.mid(at, piece), [&](const EventStream::Event& event) {
                    events += text(event.id) + "|" + text(event.name) + "|" + text(event.data);
                }));
            }
            EXPECT_EQ(events.join("; ").toStdString(), expected.join("; ").toStdString()) << piece;
        }
    }
}

TEST(EventParser, RefusesAnEndlessLine) {
    EventParser parser;
    bool isSound = true;
    for (int i = 0; i < 40 && isSound; i++) isSound = parser.parse(QByteArray(1 << 20, 'x'), {});
    EXPECT_FALSE(isSound);
}

namespace {

// An event stream whose calls are noted down.
struct Listener {
    explicit Listener(const QString& url)
        : stream(QUrl(url), {{"X-Token", "t"}}, Queue::main(),
                 {[this] { calls += "opened"; }, [this](const EventStream::Event& event) { calls += event.data; },
                  [this](const Error& error, bool again) {
                      calls += QStringLiteral("closed %1 %2").arg(error.code()).arg(again);
                      lastError = error;
                  }}) {
        stream.connect();
    }
    QStringList calls;
    Error lastError;
    EventStream stream;
};

const QByteArray Head = "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream; charset=utf-8\r\n\r\n";

} // namespace

TEST(EventStream, ConnectsAgainWhereItWasCut) {
    std::atomic<int> connections = 0;
    LocalServer server([&](const LocalServer::Request&, LocalServer::Client& client) {
        const int number = ++connections;
        client.write(Head + "retry: 100\nid: " + QByteArray::number(number) + "\ndata: " + QByteArray::number(number) +
                     "\n\ndata: half");
        if (number == 3) client.waitForEnd();
    });
    Listener listener(server.url("/"));
    ASSERT_TRUE(spinUntil([&] { return listener.calls.contains("3"); })) << qPrintable(listener.calls.join(", "));
    EXPECT_EQ(listener.calls.join(", ").toStdString(), "opened, 1, closed 0 1, opened, 2, closed 0 1, opened, 3");
    auto headers = server.requests().value(2).headers;
    EXPECT_EQ(headers.value("last-event-id"), "2");
    EXPECT_EQ(headers.value("x-token"), "t");

    listener.stream.disconnect();
    spinUntil([&] { return listener.calls.size() > 8; }, 300);
    EXPECT_EQ(listener.calls.size(), 8);
    listener.stream.connect();
    EXPECT_TRUE(spinUntil([&] { return listener.calls.contains("4"); }));
}

TEST(EventStream, TellsARefusalWithTheServersReply) {
    struct {
        int status;
        QString call;
    } cases[] = {{400, "closed -1011 0"}, {503, "closed -1011 1"}, {204, "closed 0 0"}};
    for (auto& [status, call] : cases) {
        const QByteArray reply = status == 204 ? "" : "{\"error\": \"token\"}";
        LocalServer server(
            [&](const LocalServer::Request&, LocalServer::Client& client) { client.answer(status, reply); });
        Listener listener(server.url("/"));
        ASSERT_TRUE(spinUntil([&] { return !listener.calls.isEmpty(); }));
        EXPECT_EQ(listener.calls.first(), call);
        EXPECT_EQ(listener.lastError.userInfo().value("receivedData").toByteArray(), reply);
    }
}
