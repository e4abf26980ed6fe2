#include "players/HYPlayerTap.h"
#include "testing/Testing.h"

#include <gtest/gtest.h>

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
    monitor = nullptr;
    EXPECT_EQ(player.play(), 1);
}
