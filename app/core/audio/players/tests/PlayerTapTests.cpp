#include "app/core/audio/players/HYPlayerTap.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

class Player : public TappablePlayer {
public:
    explicit Player(bool hasSound) : hasSound_(hasSound) {}
    bool hasAudioTrack() const override { return hasSound_; }
    bool setAudioTap(const Ref<AudioTap>& tap) override {
        tap_ = tap;
        return true;
    }
    float play() {
        float sample = 1;
        AudioBuffer buffer{1, sizeof sample, &sample};
        tap_->tapProcess({1, &buffer}, 1);
        return sample;
    }
    Ref<AudioTap> tap_;

private:
    const bool hasSound_;
};

class Monitor : public Object, public HYPlayerTapDelegate {
public:
    void playerTapDidPrepare(const Ref<HYPlayerTap>&, const AudioStreamDescription& format) override {
        rate = format.sampleRate;
    }
    void playerTapDidFinalize(const Ref<HYPlayerTap>&) override { rate = 0; }
    void playerTapProcess(const AudioBufferList& buffers, const AudioStreamDescription&, uint32_t) override {
        buffers[0].samples()[0] /= 2;
    }
    double rate = 0;
};

// Loses its last owner during the call, as when a preview is closed at that moment.
class ShortLived : public Object, public HYPlayerTapDelegate {
public:
    ShortLived(Ref<ShortLived>& owner, std::thread::id& freedOn) : owner_(owner), freedOn_(freedOn) {}
    ~ShortLived() override { freedOn_ = std::this_thread::get_id(); }
    void playerTapDidPrepare(const Ref<HYPlayerTap>&, const AudioStreamDescription&) override {}
    void playerTapDidFinalize(const Ref<HYPlayerTap>&) override {}
    void playerTapProcess(const AudioBufferList&, const AudioStreamDescription&, uint32_t) override {
        owner_ = nullptr;
    }

private:
    Ref<ShortLived>& owner_;
    std::thread::id& freedOn_;
};

} // namespace

TEST(PlayerTap, ChangesWhatIsHeardWhileSomebodyWantsTo) {
    Player silent(false), player(true);
    EXPECT_FALSE(HYPlayerTap::create(silent));
    const auto tap = HYPlayerTap::create(player);
    ASSERT_TRUE(tap);
    auto monitor = make<Monitor>();
    tap->setDelegate(monitor);
    EXPECT_EQ(player.play(), 1) << "the format is not known yet";
    player.tap_->tapPrepare(512, AudioStreamDescription::planarFloat(44100, 1));
    EXPECT_EQ(player.play(), 0.5f);
    EXPECT_TRUE(spinUntil([&] { return monitor->rate == 44100; }));
    player.tap_->tapFinalize();
    EXPECT_TRUE(spinUntil([&] { return monitor->rate == 0; }));
    player.tap_->tapPrepare(512, AudioStreamDescription::planarFloat(44100, 1));
    const Weak<Monitor> gone = monitor;
    monitor = nullptr;
    EXPECT_TRUE(spinUntil([&] { return gone.expired(); }));
    EXPECT_EQ(player.play(), 1);
}

TEST(PlayerTap, NeverFreesWhoListensOnTheRealTimeThread) {
    Player player(true);
    const auto tap = HYPlayerTap::create(player);
    tap->tapPrepare(512, AudioStreamDescription::planarFloat(44100, 1));
    std::thread::id freedOn;
    Ref<ShortLived> owner;
    for (int calls = 1; calls < 4; ++calls) { // the next one may come before the main queue's turn
        freedOn = {};
        owner = make<ShortLived>(owner, freedOn);
        tap->setDelegate(owner);
        std::thread([&] {
            for (int i = 0; i < calls; ++i) player.play();
        }).join();
        EXPECT_EQ(freedOn, std::thread::id());
        EXPECT_TRUE(spinUntil([&] { return freedOn == std::this_thread::get_id(); }));
    }
}
