#include "app/core/audio/players/DeviceSampleBufferPlayer.h"
#include "app/core/audio/players/NMAudioPlayer.h"
#include "app/core/audio/players/SampleBufferTimeline.h"
#include "platform/audio/SimulatedAudioDevices.h"

#include <gtest/gtest.h>

using namespace vela;

namespace {

constexpr int Rate = 48000;

// Two outputs whose time passes when told, and what was heard of each, on the left.
class DevicePlayer : public ::testing::Test {
protected:
    DevicePlayer() {
        AudioDevices::setShared(devices);
        for (const QString uid : {"default", "other"}) plugIn(uid);
    }
    ~DevicePlayer() override { AudioDevices::setShared(nullptr); }

    AudioDeviceId plugIn(const QString& uid, double rate = Rate) {
        const auto id = devices->plugIn({.uid = uid, .name = uid, .outputChannels = 2, .sampleRate = rate});
        devices->setSignal(id, AudioDevices::Output,
                           [&heard = heard[uid]](const AudioTimeStamp&, uint32_t frames, const AudioBufferList& all) {
                               heard.insert(heard.end(), all[0].samples(), all[0].samples() + frames);
                           });
        return id;
    }
    // So long was this level heard since the last call, in seconds. The edges are not counted.
    double heardFor(float level, const QString& uid = "default") {
        const auto& all = heard[uid];
        const auto count = std::count_if(all.begin(), all.end(), [&](float s) { return std::abs(s - level) < 0.001f; });
        return double(count) / Rate;
    }
    void pass(double seconds) {
        for (auto& [uid, samples] : heard) samples.clear();
        devices->advance(seconds);
    }
    static SampleBufferRef sound(double time, float level, double seconds = 0.1, int rate = Rate) {
        const int frames = int(std::lround(seconds * rate));
        const std::vector<float> samples(size_t(2 * frames), level);
        return SampleBuffer::audio(
            AudioStreamDescription::planarFloat(rate, 2), frames,
            QByteArray(reinterpret_cast<const char*>(samples.data()), qsizetype(samples.size() * sizeof(float))),
            MediaTime::fromSeconds(time, 1000));
    }

    std::map<QString, std::vector<float>> heard;
    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    const Ref<DeviceSampleBufferPlayer> player = make<DeviceSampleBufferPlayer>(0.3);
    const Ref<NMAudioPlayer> front = make<NMAudioPlayer>(player);
};

} // namespace

TEST_F(DevicePlayer, PlaysBuffersAtTheirTimes) {
    front->enqueue(sound(7, 0.7f));
    front->play();
    EXPECT_EQ(front->rate(), 0);
    front->enqueue(sound(5, 0.25f));
    front->enqueue(sound(5.2, 0.5f));
    EXPECT_TRUE(front->isPlaying());
    EXPECT_EQ(front->rate(), 1);
    pass(0.15);
    EXPECT_NEAR(heardFor(0.25f), 0.1, 0.002);
    EXPECT_NEAR(player->currentTime().seconds(), 5.14, 0.015);
    pass(0.3);
    EXPECT_NEAR(heardFor(0.5f), 0.1, 0.002);
    EXPECT_NEAR(heardFor(0), 0.2, 0.015);
}

TEST_F(DevicePlayer, VolumeMuteAndFlushAreHeard) {
    front->setPlayoutDeviceID("other");
    front->play();
    front->enqueue(sound(1, 0.5f, 2));
    front->setVolume(0.5f);
    pass(0.2);
    EXPECT_GT(heardFor(0.25f, "other"), 0.15);
    EXPECT_TRUE(heard["default"].empty());
    front->toggleMute();
    pass(0.2);
    EXPECT_GT(heardFor(0, "other"), 0.18);
    front->toggleMute();
    pass(0.2);
    EXPECT_GT(heardFor(0.25f, "other"), 0.18);
    front->setPlayoutDeviceID("");
    pass(0.2);
    EXPECT_GT(heardFor(0.25f), 0.15);
    player->flushAll();
    pass(0.2);
    EXPECT_GT(heardFor(0), 0.18);
    EXPECT_TRUE(front->isPlaying());
    front->stop();
    front->enqueue(sound(2.5, 0.5f));
    pass(0.2);
    EXPECT_EQ(heardFor(0.25f), 0);
    EXPECT_EQ(front->rate(), 0);

    front->play();
    front->stop(); // before any sound
    front->enqueue(sound(3, 0.5f));
    pass(0.2);
    EXPECT_EQ(heardFor(0.25f), 0);
}

TEST_F(DevicePlayer, BeginsAnewWhenSoundStaysLate) {
    struct {
        double late;
        double lost; // s, about
    } cases[] = {{0.35, 0}, {0.2, 0.3}};
    for (const auto& [late, lost] : cases) {
        front->play();
        front->enqueue(sound(10, 0.1f));
        pass(0.1 + late);
        double heardInAll = 0;
        for (int i = 1; i <= 20; ++i) {
            front->enqueue(sound(10 + i * 0.1, 0.5f));
            pass(0.1);
            heardInAll += heardFor(0.5f);
        }
        EXPECT_NEAR(heardInAll, 2 - lost, 0.11) << late;
        front->pause();
    }
}

// Hours of a small difference, in twenty seconds.
TEST_F(DevicePlayer, FallsNoFurtherBehindAPartnerWhoseClockIsFast) {
    front->play();
    for (int i = 0; i < 200; ++i) {
        const double time = 1 + i * 0.1;
        front->enqueue(sound(time, 0.5f));
        pass(0.095);
        EXPECT_LT(time - player->currentTime().seconds(), 0.35) << i;
        EXPECT_GT(heardFor(0.5f), 0.05) << i;
    }
}

TEST_F(DevicePlayer, KeepsItsDeviceUntilItIsStartedAnew) {
    front->play();
    front->enqueue(sound(1, 0.5f));
    const auto id = devices->defaultDevice(AudioDevices::Output);
    devices->unplug(id);
    front->enqueue(sound(1.1, 0.5f));
    pass(0.15);
    EXPECT_EQ(heardFor(0.5f, "other"), 0) << "though it is the default one now";
    front->pause(); // as when a partner's line breaks for a moment
    front->play();
    front->enqueue(sound(1.2, 0.5f));
    pass(0.15);
    EXPECT_EQ(heardFor(0.5f, "other"), 0);
    front->setPlayoutDeviceID({});
    front->enqueue(sound(1.4, 0.5f));
    pass(0.15);
    EXPECT_GT(heardFor(0.5f, "other"), 0.09);
    devices->unplug(devices->deviceForUid("other")->id);
    front->enqueue(sound(1.3, 0.5f));
    EXPECT_FALSE(front->isPlaying());
    plugIn("other", 44100);
    front->enqueue(sound(60, 0.5f));
    pass(0.15);
    EXPECT_NEAR(heardFor(0.5f, "other"), 0.1 * 44100 / Rate, 0.003) << "what came meanwhile is not made up for";
}

TEST_F(DevicePlayer, KeepsStepWithPictures) {
    front->play();
    const uint64_t begin = devices->now() + 100'000'000;
    player->enqueueForHostTime(sound(0, 0.5f), begin);
    player->enqueueForHostTime(sound(0.1, 0.5f), begin + 100'000'000);
    pass(0.15);
    EXPECT_NEAR(heardFor(0.5f), 0.05, 0.012);
    // A seek back, half a second later.
    player->enqueueForHostTime(sound(0, 0.25f), devices->now() + 50'000'000);
    pass(0.1);
    EXPECT_NEAR(heardFor(0.25f), 0.05, 0.012);
}

// Speakers that run slow: what they play keeps its distance to the host's clock.
TEST_F(DevicePlayer, KeepsStepWithTheHost) {
    devices->setDrift(devices->defaultDevice(AudioDevices::Output), -150);
    front->play();
    front->enqueue(sound(1, 0.5f));
    const uint64_t begin = devices->now();
    for (int minute = 1; minute <= 10; ++minute) {
        pass(60);
        EXPECT_NEAR(player->currentTime().seconds(), 1 + double(devices->now() - begin) / 1e9, 0.03) << minute;
    }
}

// A loudspeaker that was held up leaves out what it missed, without a click.
TEST(SampleBufferTimeline, CatchesUpAfterAHiccup) {
    constexpr int length = 10 * Rate;
    std::vector<float> rising(2 * length);
    for (int f = 0; f < length; ++f) rising[size_t(f)] = rising[size_t(length + f)] = float(f) / length;
    const auto sound = SampleBuffer::audio(
        AudioStreamDescription::planarFloat(Rate, 2), length,
        QByteArray(reinterpret_cast<const char*>(rising.data()), qsizetype(rising.size() * sizeof(float))),
        MediaTime(Rate, Rate));
    SampleBufferTimeline timeline(*sound, 0);
    timeline.add(sound);
    const auto buffers = makeAudioBufferList(2, 480);
    AudioTimeStamp time;
    time.hostTime = 1'000'000'000;
    float last = 0, sharpest = 0;
    const auto latenessAfter = [&](int tenths) {
        for (int i = 0; i < tenths * 10; ++i, time.hostTime += 10'000'000) {
            uint32_t flags = 0;
            timeline.render(flags, time, 480, *buffers);
            for (int f = 0; f < 480; ++f) {
                const float sample = (*buffers)[0].samples()[f];
                sharpest = std::max(sharpest, std::abs(sample - std::exchange(last, sample)));
            }
        }
        return double(time.hostTime) / 1e9 - timeline.currentTime().seconds();
    };
    const double usual = latenessAfter(20);
    time.hostTime += 150'000'000;
    EXPECT_NEAR(latenessAfter(1), usual + 0.15, 0.001);
    EXPECT_NEAR(latenessAfter(20), usual, 0.011);
    EXPECT_LT(sharpest, 0.001f);
}
