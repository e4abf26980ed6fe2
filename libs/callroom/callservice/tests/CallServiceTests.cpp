#include "LocalCallService.h"
#include "platform/data/Json.h"
#include "platform/net/HttpClient.h"
#include "platform/threads/HostClock.h"

#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>

namespace vela::testing {
namespace {

struct CallServiceTest : ::testing::Test, LocalCallService {
    const QString id = ids.create();
    int statusOf(const QUrl& url) { return sendRequestAndWait({.url = url}).valueOr({}).status; }
};

TEST(CallIDs, AreWholeInALinkThatWasSentByMail) {
    const CallIDs ids("a secret for tests");
    for (int i = 0; i < 500; ++i) EXPECT_TRUE(ids.create().back().isLetterOrNumber());
}

TEST(CallIDs, OutlastARestartAndCannotBeMadeUp) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("new/secret"), id = CallIDs::withSecretAt(path)->create();
    EXPECT_FALSE(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther));
    const CallIDs again = *CallIDs::withSecretAt(path);
    EXPECT_TRUE(again.knows(id));
    EXPECT_NE(again.create(), id);
    for (const QString& other : QStringList{"", id.chopped(1), id + "A", id + "=", id.toLower(),
                                            CallIDs::withSecretAt(folder.filePath("other"))->create()})
        EXPECT_FALSE(again.knows(other)) << qPrintable(other);
}

TEST(CallIDs, AreMadeAsSoonAsThereIsRoomForTheirSecret) {
    const QTemporaryDir folder;
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit none{0, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &none);
    const bool isMade = bool(CallIDs::withSecretAt(folder.filePath("secret")));
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_FALSE(isMade);
    EXPECT_TRUE(CallIDs::withSecretAt(folder.filePath("secret")));
}

TEST(IceServers, ASharedSecretGivesLoginsThatExpire) {
    const IceServers servers{{"stun://a:1", "turn://ann:word@b:2", "turns://c:3?transport=tcp"}, "shared"};
    EXPECT_EQ(servers.addressesAt(QDateTime::fromSecsSinceEpoch(1'800'000'000, Qt::UTC)),
              QStringList({"stun://a:1", "turn://ann:word@b:2",
                           "turns://1800086400:wvE%2FipDmoLdRiBPXn%2F0PHIBL5gE%3D@c:3?transport=tcp"}));
}

TEST_F(CallServiceTest, KnowsOnlyTheIDsThatItMade) {
    const auto made = sendRequestAndWait({.url = CallProtocol::channelsURL(address + '/'), .method = "POST"});
    ASSERT_TRUE(made);
    EXPECT_EQ(statusOf(CallProtocol::channelURL(address, readJson(made->body)->toMap()["id"].toString())), 200);
    for (const char* other : {"guessed", "..", "../../etc/passwd"})
        EXPECT_EQ(statusOf(CallProtocol::channelURL(address, other)), 404) << other;
    EXPECT_EQ(Caller(address, "guessed").join("guest", "a"), "unknown");
}

TEST_F(CallServiceTest, OnlyWhoKnowsThePasswordMakesCallsAndHostsThem) {
    CallService closed(ids, {.password = "boat & oar"});
    const QString at = QStringLiteral("http://127.0.0.1:%1").arg(closed.start(0).value());
    for (const char* word : {"", "boat", "boat & oar"}) {
        const bool isRight = word == QByteArray("boat & oar");
        HttpRequest request{.url = CallProtocol::channelsURL(at), .method = "POST"};
        if (*word) request.headers.set("Authorization", QByteArray("Bearer ") + word);
        EXPECT_EQ(sendRequestAndWait(request).valueOr({}).status, isRight ? 201 : 403) << word;
        EXPECT_EQ(Caller(at, id).join("host", "h", word), isRight ? "ok" : "refused") << word;
    }
    EXPECT_EQ(Caller(at, id).join("guest", "g"), "ok");
}

TEST_F(CallServiceTest, GuessingTheHostsPasswordIsSlow) {
    CallService closed(ids, {.password = "boat"});
    const QString at = QStringLiteral("http://127.0.0.1:%1").arg(closed.start(0).value());
    const auto make = [&](const QByteArray& word) {
        HttpRequest request{.url = CallProtocol::channelsURL(at), .method = "POST"};
        request.headers.set("Authorization", "Bearer " + word);
        return sendRequestAndWait(request).valueOr({}).status;
    };
    for (int i = 0; i < 11; ++i) EXPECT_EQ(make("oar"), 403); // from the last on one has its turn each second
    const double begin = hostSeconds();
    EXPECT_EQ(Caller(at, id).join("host", "h", "boat"), "ok");
    EXPECT_GT(hostSeconds() - begin, 0.5);
    EXPECT_EQ(Caller(at, id).join("guest", "g"), "ok");
}

TEST_F(CallServiceTest, ASeatIsForOneWhoCanComeBack) {
    Caller host(address, id), guest(address, id), second(address, id), sameAgain(address, id), next(address, id);
    ASSERT_EQ(host.join("host", "h"), "ok");
    ASSERT_EQ(guest.join("guest", "a"), "ok");
    EXPECT_TRUE(host.hear("arrived"));
    EXPECT_EQ(second.join("guest", "b"), "taken");
    EXPECT_TRUE(second.isSentAway());
    host.say("offer", {{"sdp", "first"}});
    EXPECT_EQ(guest.hear("offer"), QVariantMap({{"sdp", "first"}}));

    EXPECT_EQ(sameAgain.join("guest", "a"), "ok");
    EXPECT_TRUE(guest.isSentAway());
    EXPECT_TRUE(host.hear("arrived"));
    sameAgain.socket.close();
    EXPECT_TRUE(host.hear("departed"));
    EXPECT_EQ(next.join("guest", "c"), "ok");
    next.say("hangup");
    EXPECT_TRUE(host.hear("hangup"));
}

// A second computer has the same show open.
TEST_F(CallServiceTest, AHostWhoIsAwayForAMomentKeepsTheGuestUnlessAnotherTakesOver) {
    const auto join = [this](const QString& client, bool takesOver = false) {
        auto host = std::make_unique<Caller>(address, id);
        host->say(CallProtocol::join, {{"role", "host"}, {"client", client}, {"takesOver", takesOver}});
        const bool isSeated = host->hear(CallProtocol::reply).value_or(QVariantMap())["status"] == "ok";
        return isSeated ? std::move(host) : nullptr;
    };
    Caller guest(address, id);
    ASSERT_EQ(guest.join("guest", "g"), "ok");
    auto first = join("first");
    ASSERT_TRUE(first);
    EXPECT_FALSE(join("second"));
    first->socket.close();
    ASSERT_TRUE(guest.hear("departed"));
    EXPECT_FALSE(join("second")) << "the first has only lost its line";
    first = join("first");
    ASSERT_TRUE(first);

    auto second = join("second", true);
    ASSERT_TRUE(second);
    EXPECT_TRUE(first->isSentAway());
    second->say("hangup");
    ASSERT_TRUE(guest.hear("hangup"));
    EXPECT_TRUE(join("first")) << "the second has given it back";
}

// When the line is cut, the guest's page loses the call as well, and is away while it opens another socket.
TEST_F(CallServiceTest, AHostWhoIsAwayForAMomentKeepsTheSeatAlsoWhileTheGuestIsAway) {
    Caller host(address, id), guest(address, id);
    ASSERT_EQ(host.join("host", "first"), "ok");
    ASSERT_EQ(guest.join("guest", "g"), "ok");
    guest.socket.close();
    ASSERT_TRUE(host.hear("departed"));
    host.socket.close();
    for (int attempt = 0; attempt < 5; ++attempt) // the service may not have noticed at the first
        EXPECT_EQ(Caller(address, id).join("host", "second"), "taken");
    EXPECT_EQ(Caller(address, id).join("host", "first"), "ok");
}

TEST_F(CallServiceTest, WhoeverTalksNonsenseIsSentAwayUnheard) {
    Caller host(address, id);
    ASSERT_EQ(host.join("host", "h"), "ok");
    const auto answer = [&](const QString& topic, qsizetype size) {
        return CallMessage{topic, "answer", {{"sdp", QString(size, 'x')}}}.json();
    };
    const QByteArray cases[] = {"{",
                                "[]",
                                QByteArray(50'000, '['),
                                R"({"topic": 1, "event": "answer", "payload": {}})",
                                CallMessage{"room:" + id, "skin", {{"title", "Mine"}}}.json(),
                                CallMessage{"room:" + id, "phx_join", {{"role", "host"}, {"client", "h"}}}.json(),
                                answer("room:" + ids.create(), 1),
                                answer("room:" + id, 100'000),
                                answer("room:" + id, 1'000'000)};
    for (const QByteArray& message : cases) {
        Caller guest(address, id);
        ASSERT_EQ(guest.join("guest", "a"), "ok");
        guest.socket.sendText(message);
        EXPECT_TRUE(guest.isSentAway()) << message.left(80).constData();
    }
    Caller unseated(address, id), guest(address, id);
    unseated.say("answer");
    EXPECT_TRUE(unseated.isSentAway());
    ASSERT_EQ(guest.join("guest", "a"), "ok");
    guest.say("answer", {{"sdp", "sound"}});
    EXPECT_EQ(host.hear("answer"), QVariantMap({{"sdp", "sound"}}));
}

} // namespace
} // namespace vela::testing
