#include "Show.h"

#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/testing/Signals.h"
#include "platform/testing/traps/RealtimeTraps.h"
#include "platform/threads/HostClock.h"

using namespace vela;
using namespace vela::testing;

namespace {

constexpr uint32_t Frames = 512;

class DeviceInputs : public ::testing::Test {
protected:
    DeviceInputs() { AudioDevices::setShared(devices); }
    ~DeviceInputs() override {
        engine->cleanup();
        AudioDevices::setShared(nullptr);
    }

    AudioDeviceId plugIn(const QString& uid, double rate = 48000) {
        AudioDeviceInfo info;
        info.uid = info.name = uid;
        info.inputChannels = 4;
        info.sampleRate = rate;
        const auto id = devices->plugIn(info);
        // Each channel hears a tone of its own loudness.
        devices->setSignal(
            id, AudioDevices::Input, [rate](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
                for (uint32_t i = 0; i < list.count; ++i)
                    for (uint32_t f = 0; f < frames; ++f)
                        list[i].samples()[f] =
                            float(0.1 * (i + 1) * std::sin(2 * M_PI * 100 / rate * (time.sampleTime + f)));
            });
        return id;
    }
    Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph> connect(const QString& uid) {
        const auto subgraph =
            HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(*engine, std::make_shared<Microphone>(uid));
        EXPECT_EQ(engine->audioGraph()->update(), AudioOk);
        return subgraph;
    }
    // Lets time pass for the device and for a mixer that pulls it by the host's clock.
    template <typename Heard> void play(HYAudioInputSubgraph& subgraph, double seconds, Heard&& heard) {
        run(subgraph, seconds, true, heard);
    }
    // The device delivers nothing for some time, and then all of it at once.
    template <typename Heard> void stall(HYAudioInputSubgraph& subgraph, double seconds, Heard&& heard) {
        const double begin = time_;
        run(subgraph, seconds, false, heard);
        devices->advance((time_ - begin) / 48000);
    }
    void render(const HYAudioInputSubgraph& subgraph, const AudioBufferList& buffers) {
        uint32_t flags = 0;
        AudioTimeStamp time = at(time_);
        time.hostTime = begin_ + uint64_t(time_ / 48000 * 1e9);
        ASSERT_EQ(engine->audioGraph()->render(subgraph.lastNode(), flags, time, 0, Frames, buffers), AudioOk);
    }

    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    const Ref<Show> show = make<Show>();
    const Ref<HYAudioGraph> engine = make<HYAudioGraph>(show->context());
    double time_ = 0; // of the mixer, in frames

private:
    template <typename Heard> void run(HYAudioInputSubgraph& subgraph, double seconds, bool delivers, Heard&& heard) {
        const auto buffers = makeAudioBufferList(2, Frames);
        for (const double end = time_ + seconds * 48000; time_ < end; time_ += Frames) {
            if (delivers) devices->advance(Frames / 48000.0);
            render(subgraph, *buffers);
            for (uint32_t f = 0; f < Frames; ++f) heard((*buffers)[0].samples()[f], (*buffers)[1].samples()[f]);
        }
    }

    const uint64_t begin_ = devices->now();
};

} // namespace

TEST_F(DeviceInputs, PlayForAnHourWhateverTheirClock) {
    for (const double drift : {100.0, -100.0}) {
        const QString name = QString::number(drift);
        devices->setDrift(plugIn(name), drift);
        const auto input = connect(name);
        ASSERT_TRUE(input);
        play(*input, 0.5, [](float, float) {});
        float last = 0, before = 0, largest = 0;
        int64_t frames = 0;
        play(*input, Hour, [&](float now, float) {
            if (++frames > 2) largest = std::max(largest, std::abs(now - 2 * last + before));
            before = std::exchange(last, now);
        });
        // A tone of 100 Hz bends by no more than 1.8e-5 between neighbours; a lost frame is seventy times as much.
        EXPECT_LT(largest, 1e-4) << drift;
        EXPECT_FALSE(input->resetRequested());
        input->removeFromMasterGraph();
    }
}

TEST_F(DeviceInputs, HearTheChannelsOfTheirMap) {
    const auto id = plugIn("a", 96000);
    const auto input = connect("a");
    EXPECT_EQ(input->mapChannels({3, 1}), AudioOk);
    EXPECT_EQ(input->mapChannels({0}), AudioOk);
    EXPECT_EQ(input->channelMap(), QList<int>({3, 1}));
    float left = 0, right = 0;
    play(*input, 1, [&](float one, float other) {
        left = std::max(left, one);
        right = std::max(right, other);
    });
    EXPECT_NEAR(left, 0.4, 1e-3);
    EXPECT_NEAR(right, 0.2, 1e-3);
    EXPECT_FALSE(input->resetRequested());
    devices->setSampleRate(id, 48000);
    EXPECT_TRUE(input->resetRequested());
    input->removeFromMasterGraph();
    EXPECT_FALSE(HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(*engine, std::make_shared<Microphone>("none")));
}

// Headsets have 8000 or 16000 frames a second while their microphone is used.
TEST_F(DeviceInputs, AreHeardSoonWhateverTheirRate) {
    for (const double rate : {8000.0, 16000.0, 48000.0, 96000.0}) {
        const QString name = QString::number(rate);
        devices->setSignal(plugIn(name, rate), AudioDevices::Input,
                           [rate](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
                               for (auto& buffer : list)
                                   for (uint32_t f = 0; f < frames; ++f)
                                       buffer.samples()[f] = time.sampleTime + f < rate ? 0 : 0.5f; // after a second
                           });
        const auto input = connect(name);
        ASSERT_TRUE(input);
        int silence = 0;
        play(*input, 2, [&](float now, float) { silence += now < 0.25; });
        EXPECT_NEAR(silence / 48000.0 - 1, 0.05, 0.03) << rate;
        input->removeFromMasterGraph();
    }
}

// As headsets do when a call begins. Their sources may learn of it when the device is there again.
TEST_F(DeviceInputs, BeginAnewWhenTheirDeviceReturnsAsAnother) {
    const auto id = plugIn("a");
    const auto input = connect("a");
    ASSERT_TRUE(input);
    devices->unplug(id);
    plugIn("a");
    EXPECT_FALSE(input->resetRequested());
    devices->unplug(id);
    plugIn("a", 16000);
    EXPECT_TRUE(input->resetRequested());
    input->removeFromMasterGraph();
}

TEST_F(DeviceInputs, BeginAnewWhenTheirDeviceChangesAsItIsOpened) {
    struct Devices : SimulatedAudioDevices {
        Token begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc,
                    AudioDeviceReadiness isReady) override {
            setSampleRate(id, 44100);
            return SimulatedAudioDevices::begin(id, direction, std::move(proc), std::move(isReady));
        }
    };
    const auto others = std::make_shared<Devices>();
    AudioDevices::setShared(others);
    others->plugIn({.uid = "a", .inputChannels = 2, .sampleRate = 48000});
    for (const bool isNew : {true, false}) {
        const auto input = connect("a");
        ASSERT_TRUE(input);
        EXPECT_EQ(input->resetRequested(), isNew);
        input->removeFromMasterGraph();
    }
}

// The sound server stops for a moment and then delivers what it had kept. Clicks come once a second.
TEST_F(DeviceInputs, AreInTimeAgainSoonAfterAStall) {
    const auto id = plugIn("a");
    const auto click = [](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
        for (uint32_t f = 0; f < frames; ++f)
            for (uint32_t i = 0; i < list.count; ++i)
                list[i].samples()[f] = int64_t(time.sampleTime + f) % 48000 < 48 ? 0.5f : 0.0f;
    };
    devices->setSignal(id, AudioDevices::Input, click);
    const auto input = connect("a");
    ASSERT_TRUE(input);
    int64_t now = 0;
    std::vector<int64_t> clicks; // when they are heard, in frames of the mixer
    const auto listen = [&](float left, float) {
        if (left > 0.25f && (clicks.empty() || now - clicks.back() > 4800)) clicks.push_back(now);
        ++now;
    };
    const auto lateness = [&] {
        clicks.clear();
        play(*input, 2, listen);
        return double(clicks.back() % 48000) / 48;
    };
    const double before = lateness();
    for (int i = 0; i < 10; ++i) {
        stall(*input, 0.15, listen);
        play(*input, 15, listen);
        EXPECT_NEAR(lateness(), before, 20) << "ms, after stall " << i;
    }
    input->removeFromMasterGraph();
}

// Two people at one interface hear each other's microphone: played at two times, they would have an echo. The second
// one comes later, in the middle of a rough minute.
TEST_F(DeviceInputs, OfOneDeviceStayInStep) {
    constexpr double scale = 1 << 23, inStep = 5; // frames; each sample tells when it was recorded
    const auto id = plugIn("a");
    const auto count = [](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
        for (const auto& buffer : list)
            for (uint32_t f = 0; f < frames; ++f) buffer.samples()[f] = float((time.sampleTime + f) / scale);
    };
    devices->setSignal(id, AudioDevices::Input, count);
    Ref<HYAudioInputSubgraph> first = connect("a"), second;
    ASSERT_TRUE(first);
    const auto one = makeAudioBufferList(2, Frames), other = makeAudioBufferList(2, Frames);
    // Answers how many frames both are apart at the most.
    const auto play = [&](double seconds, bool delivers = true) {
        double apart = 0;
        for (const double end = time_ + seconds * 48000; time_ < end; time_ += Frames) {
            if (delivers) devices->advance(Frames / 48000.0);
            const bool isTurned = int(time_ / Frames) % 2;
            if (second && isTurned) render(*second, *other);
            render(*first, *one);
            if (second && !isTurned) render(*second, *other);
            for (uint32_t f = 0; second && f < Frames; ++f)
                apart = std::max(apart, std::abs((*one)[0].samples()[f] - (*other)[1].samples()[f]) * scale);
        }
        return apart;
    };
    const auto stall = [&](double seconds) {
        const double apart = play(seconds, false);
        devices->advance(seconds);
        return apart;
    };
    for (int i = 0; i < 4; ++i) {
        play(1.5);
        stall(0.15);
    }
    play(1);
    second = connect("a");
    ASSERT_TRUE(second);
    second->mapChannels({2, 3});
    play(0.01);
    EXPECT_LT((*other)[0].samples()[0] * scale, 48000) << "it fades in";
    play(1);
    EXPECT_LT(play(1), inStep);
    for (const double seconds : {0.04, 0.15, 0.06, 0.4}) {
        EXPECT_LT(stall(seconds), inStep) << seconds;
        EXPECT_LT(play(3), inStep) << seconds;
    }

    // One of them takes over the device's new rate before the other.
    devices->setSampleRate(id, 44100);
    EXPECT_TRUE(first->resetRequested() && second->resetRequested());
    first->removeFromMasterGraph();
    first = connect("a");
    play(2);
    EXPECT_NEAR(((*one)[0].samples()[Frames - 1] - (*one)[0].samples()[0]) * scale, (Frames - 1) * 44100 / 48000.0, 3);
    second->removeFromMasterGraph();
    second = connect("a");
    play(0.1);
    EXPECT_LT(play(1), inStep);
    for (const auto& input : {first, second}) input->removeFromMasterGraph();
}

// The same for a card or a feed, whose sound is stamped as it comes; so this takes its time. What a feed has of
// channels may change at any time.
TEST(PushingDevice, KeepsItsVoicesInStep) {
    constexpr double scale = 1 << 23, inStep = 5; // frames; each sample tells when it was pushed
    const auto engine = make<HYAudioGraph>(make<Show>()->context());
    const auto feed = std::make_shared<Card>("feed");
    const auto connect = [&](const QList<int>& channels) {
        const auto input = make<DeviceSubgraph>(*engine, feed);
        input->mapChannels(channels);
        EXPECT_EQ(engine->audioGraph()->update(), AudioOk);
        return input;
    };
    const auto first = connect({1, 0});
    Ref<DeviceSubgraph> second;
    const auto one = makeAudioBufferList(2, Frames), other = makeAudioBufferList(2, Frames);
    const auto begin = Clock::now();
    int64_t now = 0, pushed = 0;
    int channels = 4;
    double rate = 48000;
    const auto push = [&] {
        QByteArray samples;
        for (int channel = 0; channel < channels; ++channel)
            for (uint32_t f = 0; f < Frames; ++f) {
                const auto sample = float(double(pushed + f) / scale);
                samples.append(reinterpret_cast<const char*>(&sample), sizeof sample);
            }
        pushed += Frames;
        feed->push(SampleBuffer::audio(AudioStreamDescription::planarFloat(rate, channels), Frames, samples,
                                       MediaTime::zero()));
    };
    // Answers how many frames both are apart at the most.
    const auto play = [&](double seconds, bool delivers = true) {
        double apart = 0;
        for (const double end = double(now) + seconds * 48000; double(now) < end; now += Frames) {
            std::this_thread::sleep_until(begin + clockSpan(Seconds(double(now) / 48000)));
            while (delivers && pushed <= now) push(); // also what was held up
            AudioTimeStamp time;
            time.sampleTime = double(now);
            time.hostTime = hostTime();
            const auto render = [&](const auto& input, const AudioBufferList& into) {
                uint32_t flags = 0;
                EXPECT_EQ(engine->audioGraph()->render(input->lastNode(), flags, time, 0, Frames, into), AudioOk);
            };
            render(first, *one);
            if (second) render(second, *other);
            for (uint32_t f = 0; second && f < Frames; ++f)
                apart = std::max(apart, std::abs((*one)[0].samples()[f] - (*other)[1].samples()[f]) * scale);
        }
        return apart;
    };
    play(0.1, false);
    for (int i = 0; i < 3; ++i) {
        play(0.3);
        play(0.15, false);
    }
    play(0.3);
    EXPECT_GT((*one)[0].samples()[0], 0);
    second = connect({2, 3});
    play(0.1);
    for (const int changed : {4, 2, 1, 16, 4}) {
        channels = changed;
        EXPECT_LT(play(0.1), inStep) << changed;
        EXPECT_LT(play(0.15, false), inStep) << changed;
        EXPECT_LT(play(0.3), inStep) << changed;
        EXPECT_GT((*other)[0].samples()[0], 0) << changed;
    }
    EXPECT_FALSE(first->resetRequested() || second->resetRequested());
    rate = 44100;
    push();
    EXPECT_TRUE(first->resetRequested() && second->resetRequested());
    for (const auto& input : {first, second}) input->removeFromMasterGraph();
}
