// What strangers say on the call service's socket, and what a guest says to the host.
#include "Spoiler.h"
#include "libs/callroom/RTSRemoteCommunicator.h"
#include "libs/callroom/callservice/tests/LocalCallService.h"
#include "platform/data/Json.h"

#include <gtest/gtest.h>

namespace vela::testing {
namespace {

struct BadCalls : ::testing::Test, LocalCallService {
    const QString id = ids.create();
};

TEST_F(BadCalls, TheServiceGoesOn) {
    const QString topic = CallProtocol::roomPrefix + id;
    const QVariantList good{
        QVariantMap{{"topic", topic},
                    {"event", "phx_join"},
                    {"payload", QVariantMap{{"role", "guest"}, {"client", "a"}}},
                    {"ref", "1"}},
        QVariantMap{{"topic", topic},
                    {"event", "answer"},
                    {"payload", QVariantMap{{"attempt", 1}, {"sdp", "v=0"}}},
                    {"ref", "2"}},
        QVariantMap{{"topic", "phoenix"}, {"event", "heartbeat"}, {"payload", QVariantMap()}, {"ref", "3"}}};
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        {
            Caller stranger(address, id);
            stranger.join("guest", "a");
            for (int i = 0; i < 5; ++i) {
                const auto json = writeJson(spoiler.tree(spoiler.oneOf(good)));
                if (json) stranger.socket.sendText(spoiler.below(2) == 0 ? spoiler.bytes(*json) : *json);
            }
        }
        const auto joins = [&] { return Caller(address, id).join("host", "b") == "ok"; };
        EXPECT_TRUE(spinUntil(joins, 30'000)); // hundreds at once fill all places for some seconds
    });
}

TEST_F(BadCalls, TheHostOffersAgain) {
    const auto host = std::make_shared<RTSRemoteCommunicator>(
        RTSRemoteCommunicator::Handlers{[](CallState, const QString&) {}, [](auto&) {}, [](auto&) {}, [](auto&) {}});
    host->join(address, Granted<QString>::ofProgram(id));
    spoilAgainAndAgain([&](Spoiler& spoiler) {
        Caller guest(address, id);
        ASSERT_EQ(guest.join("guest", "a"), "ok");
        const auto offer = guest.hear("offer");
        ASSERT_TRUE(offer);
        const QByteArray sdp = offer->value("sdp").toString().replace("actpass", "active").toUtf8();
        const QVariantMap candidate{{"attempt", offer->value("attempt")},
                                    {"candidate", "candidate:1 1 udp 2122260223 127.0.0.1 9 typ host generation 0"},
                                    {"sdpMLineIndex", 0}};
        guest.say("candidate", spoiler.dictionary(candidate));
        const QByteArrayList words{"a=group:BUNDLE", "m=video 0", "\r\n", "a=mid:", "a=rtpmap:96 VP8/0", "4294967296"};
        guest.say("answer",
                  {{"attempt", offer->value("attempt")}, {"sdp", QString::fromUtf8(spoiler.bytes(sdp, words))}});
        guest.say("candidate", spoiler.dictionary(candidate));
    });
    host->leave();
}

} // namespace
} // namespace vela::testing
