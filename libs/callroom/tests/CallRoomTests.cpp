// What takes a browser is in tests/outside/CallsTrial.cpp.
#include "libs/callroom/RTSRemoteCommunicator.h"
#include "libs/callroom/callservice/tests/LocalCallService.h"

#include <gtest/gtest.h>

namespace vela::testing {
namespace {

struct CallRoom : ::testing::Test, LocalCallService {
    const QString id = ids.create();
    const std::shared_ptr<QList<CallState>> states = std::make_shared<QList<CallState>>();
    const std::shared_ptr<RTSRemoteCommunicator> room = std::make_shared<RTSRemoteCommunicator>(
        RTSRemoteCommunicator::Handlers{[states = states](CallState state, const QString&) { states->append(state); },
                                        [](auto&) {}, [](auto&) {}, [](auto&) {}});

    bool becomes(CallState state) {
        const bool did = spinUntil([&] { return states->contains(state); }, 60'000);
        states->remove(0, states->indexOf(state) + 1);
        return did;
    }
    void TearDown() override {
        room->leave();
        EXPECT_TRUE(becomes(CallState::Idle));
    }
};

TEST_F(CallRoom, FailsForAnUnknownID) {
    room->join(address, Granted<QString>::ofProgram("guessed"));
    EXPECT_TRUE(becomes(CallState::Failed));
}

TEST_F(CallRoom, ComesBackWithItsSkinWhenTheServiceDoes) {
    room->setSkin({{"title", "Harbour"}});
    room->join(address, Granted<QString>::ofProgram(id));
    ASSERT_TRUE(becomes(CallState::WaitingForPartner));
    service.stop();
    ASSERT_TRUE(becomes(CallState::Reconnecting));
    ASSERT_TRUE(service.start(port));
    ASSERT_TRUE(becomes(CallState::WaitingForPartner));
    Caller guest(address, id);
    ASSERT_EQ(guest.join("guest", "a"), "ok");
    while (guest.hear("skin").value()["title"] != "Harbour") {
    }
}

TEST_F(CallRoom, OffersAgainAfterAnAnswerOfNoUse) {
    room->join(address, Granted<QString>::ofProgram(id));
    Caller guest(address, id);
    ASSERT_EQ(guest.join("guest", "a"), "ok");
    QVariantMap offer = guest.hear("offer").value();
    for (const char* part : {"VP8/90000", "OPUS/48000/2", "nack", "transport-wide-cc", "BUNDLE"})
        EXPECT_TRUE(offer["sdp"].toString().contains(part)) << part << qPrintable(offer["sdp"].toString());
    for (const char* sdp :
         {"nonsense", "v=0\r\nm=video 9 UDP/TLS/RTP/SAVPF 96\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\n"}) {
        guest.say("candidate", {{"attempt", offer["attempt"]}, {"candidate", "candidate:x"}, {"sdpMLineIndex", 0}});
        guest.say("answer", {{"attempt", offer["attempt"]}, {"sdp", sdp}});
        EXPECT_TRUE(becomes(CallState::Reconnecting)) << sdp;
        offer = guest.hear("offer").value();
    }
}

} // namespace
} // namespace vela::testing
