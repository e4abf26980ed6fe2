#include "testing/Signals.h"

#include "audio/AudioDeviceUnit.h"
#include "audio/PulseAudioDevices.h"
#include "testing/SoundServer.h"
#include "testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

class SoundServerDevices : public ::testing::Test {
protected:
    void SetUp() override {
        devices = std::make_shared<PulseAudioDevices>(server.address());
        AudioDevices::setShared(devices);
    }
    void TearDown() override {
        AudioDevices::setShared(nullptr);
        devices.reset();
    }

    SoundServer server;
    std::shared_ptr<PulseAudioDevices> devices;
};

} // namespace

TEST_F(SoundServerDevices, RecordsFromTheMonitorWhatWasPlayed) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }));
    const auto output = devices->deviceForUid("nowhere"), monitor = devices->deviceForUid("nowhere.monitor");
    ASSERT_TRUE(output && monitor);
    EXPECT_EQ(output->outputChannels, 2);
    EXPECT_EQ(output->sampleRate, 48000);
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Output), output->id);
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Input), monitor->id);

    // The longest run in which each frame followed the one before. A busy machine may drop some.
    std::atomic<int> longest{0};
    int run = 0;
    float last = 0;
    const auto recording = devices->run(monitor->id, AudioDevices::Input, [&](auto&, uint32_t frames, auto& list) {
        for (uint32_t f = 0; f < frames; ++f) {
            const float left = list[0].samples()[f], right = list[1].samples()[f];
            const float next = numbered(last * 8192); // the frame numbered n holds n + 1
            run = left == next && right == -next ? run + 1 : 0;
            longest = std::max(longest.load(), run);
            last = left;
        }
    });
    ASSERT_TRUE(recording);
    const auto player = AudioDeviceUnit::create(AudioDevices::Output);
    ASSERT_EQ(player->setDevice(output->id), AudioOk);
    player->setInputCallback(0, numbers());
    ASSERT_EQ(player->initialize(), AudioOk);
    ASSERT_EQ(player->start(), AudioOk);
    EXPECT_TRUE(spinUntil([&] { return longest > 48000; }, 30000)) << longest;
}

TEST_F(SoundServerDevices, GoesOnWhenTheServerIsBack) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }));
    const auto id = devices->defaultDevice(AudioDevices::Output);
    std::atomic<int> calls{0};
    const auto playing = devices->run(id, AudioDevices::Output, [&](auto&&...) { ++calls; });
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }));
    std::atomic<int> told{0};
    const auto token = devices->observe(id, AudioDevices::IsAlive, [&] { ++told; });
    server.stop();
    EXPECT_TRUE(spinUntil([&] { return devices->devices().empty() && told == 1; }));
    server.start();
    EXPECT_TRUE(spinUntil([&] { return devices->isAlive(id) && told == 2; }));
    calls = 0;
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }));
}
