#include "Show.h"

#include "app/core/audio/devices/HYAudioOutputDeviceError.h"
#include "app/core/audio/devices/HYAudioOutputDeviceManager.h"
#include "app/core/audio/outputs/EngineOutputs.h"
#include "app/core/audio/outputs/HYAudioOutputTemplateDevice.h"
#include "platform/audio/PulseAudioDevices.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/testing/Signals.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/Testing.h"
#include "platform/testing/traps/RealtimeTraps.h"

#include <cmath>
#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

constexpr uint32_t Frames = 512;
constexpr double Rate = 48000;
using Map = QList<int>;

AudioDeviceInfo speakers(const QString& uid, int channels) {
    AudioDeviceInfo info;
    info.uid = uid;
    info.name = "Speakers " + uid;
    info.outputChannels = channels;
    info.sampleRate = Rate;
    return info;
}

// Stands for the engine: stores mixes, buffer after buffer, by the host's clock. Each plays a tone, mix m at 0.1 (m +
// 1).
class Mixes {
public:
    explicit Mixes(int count) {
        for (int i = 0; i < count; ++i)
            rings.emplace_back(HYAudioRingBufferCreate(2, sizeof(float), uint32_t(Rate)), HYAudioRingBufferDispose);
        clock->bufferFrameSize = Frames;
    }
    void render(uint64_t hostTime) {
        const int64_t time = clock->firstHostTime ? clock->sampleTime + Frames : 0;
        for (size_t mix = 0; mix < rings.size(); ++mix) {
            for (uint32_t f = 0; f < Frames; ++f) {
                (*buffers)[0].samples()[f] = 0.1f * float(mix + 1) * wave[size_t(time + f) % wave.size()];
                (*buffers)[1].samples()[f] = -(*buffers)[0].samples()[f];
            }
            HYAudioRingBufferStore(rings[mix].get(), buffers.get(), Frames, time);
        }
        clock->sampleTime = time;
        if (!clock->firstHostTime) clock->firstHostTime = hostTime;
    }

    std::vector<MixPlayout::Ring> rings;
    const std::shared_ptr<MixClock> clock = std::make_shared<MixClock>();
    const AudioStreamDescription format = AudioStreamDescription::planarFloat(Rate, 2);

private:
    const OwnedAudioBufferList buffers = makeAudioBufferList(2, Frames);
    const std::vector<float> wave = period(100, Rate);
};

class OutputDevices : public ::testing::Test {
protected:
    OutputDevices() { AudioDevices::setShared(devices); }
    ~OutputDevices() override { AudioDevices::setShared(nullptr); }

    // The engine and the devices, each by its clock.
    void advance(double seconds) {
        for (const double end = time_ + seconds; time_ < end; time_ += Frames / Rate) {
            mixes.render(devices->now());
            devices->advance(Frames / Rate);
        }
    }
    AudioStatus connect(HYAudioOutputDevice& device, int mix, const Map& map) {
        return device.connectMix(uint32_t(mix), map, mixes.format, mixes.rings[size_t(mix)], mixes.clock);
    }
    // What each channel of a device plays from now on.
    void record(AudioDeviceId id) {
        heard.clear();
        devices->setSignal(id, AudioDevices::Output, [this](auto&, uint32_t frames, const AudioBufferList& list) {
            heard.resize(list.count);
            for (uint32_t i = 0; i < list.count; ++i)
                heard[i].insert(heard[i].end(), list[i].samples(), list[i].samples() + frames);
        });
    }

    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
    Mixes mixes{3};
    std::vector<std::vector<float>> heard;

private:
    double time_ = 0;
};

// Follows the devices as an engine does.
class Follower : public Object, public HYAudioOutputDeviceManagerDelegate {
public:
    void audioOutputDeviceManagerDidAddDevice(const Ref<HYAudioOutputDevice>& device) override { added.append(device); }
    void audioOutputDeviceManagerDidRemoveDevice(const Ref<HYAudioOutputDevice>& device) override {
        removed.append(device);
    }
    QList<Ref<HYAudioOutputDevice>> added, removed;
};

int64_t codeOf(const Result<void>& result) {
    return result ? 0 : result.error().code();
}

} // namespace

TEST(OutputRouting, RefusesWhatDoesNotFit) {
    using Fault = HYAudioOutputDeviceError;
    OutputRouting routing(4);
    EXPECT_EQ(codeOf(routing.addMix(UINT32_MAX, {0})), Fault::InvalidParameters);
    EXPECT_EQ(codeOf(routing.addMix(1, {0, 2})), Fault::InputChannelsNotConsecutive);
    EXPECT_EQ(codeOf(routing.addMix(1, {3, 4})), Fault::NotEnoughInputChannels);
    EXPECT_TRUE(routing.addMix(1, {0, 1}));
    EXPECT_EQ(codeOf(routing.addMix(2, {1, 2})), Fault::InputChannelTaken);
    EXPECT_EQ(codeOf(routing.setChannelMapForMix({0, 1}, 2)), Fault::MixNotConnected);
    EXPECT_EQ(codeOf(routing.setChannelMapForMix({}, 1)), Fault::InvalidParameters);
    EXPECT_EQ(codeOf(routing.setChannelMapForMix({0, 4}, 1)), Fault::InvalidOutputChannels);
    EXPECT_EQ(codeOf(routing.setChannelMapForMix({0, -1}, 1)), Fault::InvalidOutputChannels);
    EXPECT_TRUE(routing.setChannelMapForMix({0, 1}, 1));
    EXPECT_EQ(codeOf(routing.setChannelMapForMix({0, 1}, 1)), Fault::OutputChannelTaken);
    EXPECT_EQ(Fault::errorWithCode(3).localizedDescription(),
              "Output channel is already mapped to another input channel.");
}

TEST(OutputRouting, KeepsTheOthersWhenAMixGoes) {
    OutputRouting routing(6);
    for (int mix : {4, 5, 6}) {
        ASSERT_TRUE(routing.addMix(uint32_t(mix), {(mix - 4) * 2, (mix - 4) * 2 + 1}));
        ASSERT_TRUE(routing.setChannelMapForMix({(mix - 4) * 2 + 1, (mix - 4) * 2}, uint32_t(mix)));
    }
    ASSERT_TRUE(routing.removeMix(5));
    EXPECT_EQ(routing.inputChannelMap(), Map({4, 4, -1, -1, 6, 6}));
    EXPECT_EQ(routing.outputChannelMap(), Map({1, 0, -1, -1, 5, 4}));
    EXPECT_EQ(*routing.channelMapForMix(6), Map({5, 4}));
    // One that plays in mono, too, is as loud there.
    ASSERT_TRUE(routing.setChannelMapForMix({2, 2}, 4));
    for (int slot : {0, 1}) {
        EXPECT_EQ(routing.crosspointVolume(slot, 2), 0.5f);
        EXPECT_EQ(routing.crosspointVolume(slot, 1 - slot), 1);
        EXPECT_EQ(routing.crosspointVolume(slot, slot), 0);
    }
    // A mix that plays on more channels than it has leaves none of them to the next.
    ASSERT_TRUE(routing.setChannelMapForMix({2, 3}, 4));
    ASSERT_TRUE(routing.removeMix(4));
    EXPECT_EQ(routing.outputChannelMap(), Map({-1, -1, -1, -1, 5, 4}));
}

TEST_F(OutputDevices, PlayTwoMixesOnFourChannels) {
    const auto id = devices->plugIn(speakers("a", 4));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    ASSERT_TRUE(device);
    record(id);
    RealtimeTraps traps;
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    EXPECT_EQ(connect(*device, 1, {3, 2}), AudioOk);
    EXPECT_EQ(connect(*device, 2, {0, 1}), AudioBadArgument) << "no channel is free";
    EXPECT_EQ(connect(*device, 0, {1, 0}), AudioBadArgument);
    EXPECT_TRUE(device->audioStreamIsConnected());
    EXPECT_EQ(device->unconnectedOutputChannels(), Map());
    advance(1);
    record(id);
    advance(1);
    for (int channel : {0, 1}) EXPECT_NEAR(peakOf(heard[size_t(channel)]), 0.1, 1e-3);
    for (int channel : {2, 3}) EXPECT_NEAR(peakOf(heard[size_t(channel)]), 0.2, 1e-3);
    for (size_t i = 0; i < heard[0].size(); ++i) {
        ASSERT_EQ(heard[0][i], -heard[1][i]) << i;
        ASSERT_EQ(heard[2][i], -heard[3][i]) << i;
    }
    // The first goes; the second stays where it is.
    EXPECT_EQ(device->disconnectMix(0, {0, 1}), AudioOk);
    advance(0.5);
    record(id);
    advance(0.5);
    EXPECT_EQ(peakOf(heard[0]), 0);
    EXPECT_NEAR(peakOf(heard[3]), 0.2, 1e-3);
    EXPECT_EQ(device->disconnectMix(1, {3}), AudioOk);
    advance(0.1);
    record(id);
    advance(0.5);
    EXPECT_EQ(peakOf(heard[3]), 0);
    EXPECT_LT(peakOf(heard[2]), 1e-6) << "left and right are opposite, and are played together";
    EXPECT_EQ(device->disconnectMix(1, {2}), AudioOk);
    EXPECT_FALSE(device->audioStreamIsConnected());
    EXPECT_EQ(traps.total(), 0) << traps.first();
}

TEST_F(OutputDevices, PlayOnWhileMixesComeAndGo) {
    const auto id = devices->plugIn(speakers("a", 6));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 2, {4, 5}), AudioOk); // headphones that were there before the loudspeakers
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    advance(0.5);
    record(id);
    EXPECT_EQ(device->disconnectMix(2, {4, 5}), AudioOk);
    advance(0.053);
    for (int round = 0; round < 4; ++round) {
        for (int mix : {1, 2}) {
            EXPECT_EQ(connect(*device, mix, {2 * mix, 2 * mix + 1}), AudioOk);
            advance(0.053);
        }
        for (int mix : {2, 1}) {
            EXPECT_EQ(device->disconnectMix(uint32_t(mix), {2 * mix, 2 * mix + 1}), AudioOk);
            advance(0.053);
        }
    }
    // A tone of 100 Hz at 0.1 steps by 0.0013, and bends by 1.8e-5.
    for (size_t i = 2; i < heard[0].size(); ++i)
        ASSERT_LT(std::abs(heard[0][i] - 2 * heard[0][i - 1] + heard[0][i - 2]), 1e-4) << i;
    for (const auto& channel : heard) EXPECT_LT(largestStep(channel), 0.006);
    EXPECT_GT(peakOf(heard[2]), 0.1);
    EXPECT_EQ(peakOf(heard[2], heard[2].size() - 512), 0);
}

// Cut off in the middle of a wave, loudspeakers pop.
TEST_F(OutputDevices, FadeWhenTheirLastMixGoes) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    const auto endsInSilence = [&] {
        EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
        advance(0.5);
        record(id);
        advance(0.1);
        EXPECT_EQ(device->disconnectMix(0, {0, 1}), AudioOk);
        EXPECT_FALSE(device->audioStreamIsConnected());
        advance(0.1);
        EXPECT_LT(largestStep(heard[0]), 0.005);
        return peakOf(heard[0], heard[0].size() - Frames) == 0;
    };
    EXPECT_TRUE(spinUntil(endsInSilence)); // the first time, unless this thread is held up for as long as a fade lasts
}

TEST_F(OutputDevices, OfAnEngineThatStartedWithoutAny) {
    const auto engine = make<HYAudioGraph>(make<Show>()->context());
    EXPECT_EQ(engine->outputs()->connectMix(0, nullptr, {0, 1}), AudioBadArgument);
    devices->plugIn(speakers("a", 2));
    ASSERT_TRUE(spinUntil([&] { return engine->outputs()->defaultOutputDevice() != nullptr; }));
    EXPECT_EQ(engine->outputs()->connectMix(0, nullptr, {0, 1}), AudioOk);
    engine->cleanup();
}

TEST_F(OutputDevices, FoldAMixThatHasOneChannelOnly) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 0}), AudioOk);
    EXPECT_EQ(device->outputChannelMap(), Map({0, -1}));
    record(id);
    advance(0.5);
    EXPECT_LT(peakOf(heard[0]), 1e-6) << "left and right are opposite here";
    // The mix is in stereo as soon as it has both channels.
    EXPECT_TRUE(device->setChannelMap({0, 1}, {0}, 0));
    advance(0.1);
    record(id);
    advance(0.5);
    for (int channel : {0, 1}) EXPECT_NEAR(peakOf(heard[size_t(channel)]), 0.1, 1e-3);
}

// A hall with one loudspeaker, and the operator's headphones beside it.
TEST_F(OutputDevices, PlayAMixInMonoAndInStereo) {
    const auto id = devices->plugIn(speakers("a", 4));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 0}), AudioOk);
    EXPECT_EQ(connect(*device, 0, {2, 3}), AudioOk);
    EXPECT_EQ(device->outputChannelMap(), Map({0, -1, 0, 1}));
    advance(0.5);
    record(id);
    advance(0.5);
    EXPECT_LT(peakOf(heard[0]), 1e-6) << "left and right are opposite here";
    EXPECT_EQ(peakOf(heard[1]), 0);
    for (int channel : {2, 3}) EXPECT_NEAR(peakOf(heard[size_t(channel)]), 0.1, 1e-3);
}

// A loudspeaker in the hall, and one in the foyer.
TEST_F(OutputDevices, PlayAMixInMonoOnOneChannelWhenItEndsOnTheOther) {
    devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 0}), AudioOk);
    EXPECT_EQ(connect(*device, 0, {1, 1}), AudioOk);
    EXPECT_EQ(device->disconnectMix(0, {1, 1}), AudioOk);
    EXPECT_TRUE(device->audioStreamIsConnected());
    EXPECT_EQ(device->connectedOutputChannels(), Map({0}));
    EXPECT_EQ(device->disconnectMix(0, {0, 0}), AudioOk);
    EXPECT_FALSE(device->audioStreamIsConnected());
}

TEST_F(OutputDevices, PlayTheMixThatGotTheNumberOfAnEndedOne) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    EXPECT_EQ(device->connectMix(0, {0, 1}, mixes.format, mixes.rings[1], mixes.clock), AudioOk);
    advance(0.5);
    record(id);
    advance(0.5);
    EXPECT_NEAR(peakOf(heard[0]), 0.2, 1e-3);
}

TEST_F(OutputDevices, KeepTheirRoutingWhileTheyAreAway) {
    const auto follower = make<Follower>();
    const auto manager = make<HYAudioOutputDeviceManager>(follower);
    devices->plugIn(speakers("other", 2));
    spinUntil([&] { return manager->outputDevices().size() == 1; });
    EXPECT_TRUE(follower->added.isEmpty()) << "the first is not announced";
    const auto id = devices->plugIn(speakers("a", 4));
    ASSERT_TRUE(spinUntil([&] { return follower->added.size() == 1; }));
    const auto device = follower->added[0];
    EXPECT_TRUE(device->deviceIsConnected());
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    EXPECT_EQ(connect(*device, 1, {2, 3}), AudioOk);
    advance(0.5);

    // What an output does that plays on a device: it keeps a placeholder and the maps, and lets go of the device.
    QList<Map> maps{*device->channelMapForMix(0), *device->channelMapForMix(1)};
    devices->unplug(id);
    ASSERT_TRUE(spinUntil([&] { return follower->removed.size() == 1; }));
    EXPECT_EQ(follower->removed[0], device);
    EXPECT_FALSE(device->deviceIsConnected());
    const auto placeholder = make<HYAudioOutputTemplateDevice>(*device);
    device->cleanup();
    EXPECT_EQ(placeholder->displayName(), "Speakers a (unavailable)");
    EXPECT_EQ(placeholder->channelMapForMix(0).error().code(), HYAudioOutputDeviceError::Placeholder);

    devices->plugIn(speakers("a", 4));
    ASSERT_TRUE(spinUntil([&] { return follower->added.size() == 2; }));
    const auto again = follower->added[1];
    EXPECT_EQ(again->deviceUID(), placeholder->deviceUID());
    for (int mix : {0, 1}) EXPECT_EQ(connect(*again, mix, maps[mix]), AudioOk);
    record(id);
    advance(0.5);
    EXPECT_NEAR(peakOf(heard[0]), 0.1, 1e-3);
    EXPECT_NEAR(peakOf(heard[3]), 0.2, 1e-3);
}

// As when the sound server starts anew. One of the outputs ends meanwhile.
TEST_F(OutputDevices, PlayOnWhenAllOfThemWereAway) {
    const auto id = devices->plugIn(speakers("a", 6));
    const auto manager = make<HYAudioOutputDeviceManager>();
    const auto device = manager->defaultOutputDevice();
    ASSERT_TRUE(device);
    for (int mix : {0, 1, 2}) EXPECT_EQ(connect(*device, mix, {2 * mix, 2 * mix + 1}), AudioOk);
    advance(0.5);
    devices->unplug(id);
    ASSERT_TRUE(spinUntil([&] { return manager->outputDevices().isEmpty() && !device->audioStreamIsConnected(); }));
    EXPECT_EQ(device->disconnectMix(0, {0, 1}), AudioOk);
    EXPECT_EQ(*device->channelMapForMix(1), Map({2, 3}));
    advance(0.5);
    devices->plugIn(speakers("a", 6));
    ASSERT_TRUE(spinUntil([&] { return device->deviceIsConnected() && device->audioStreamIsConnected(); }));
    EXPECT_EQ(manager->defaultOutputDevice(), device);
    record(id);
    advance(0.5);
    EXPECT_EQ(peakOf(heard[0]), 0);
    EXPECT_NEAR(peakOf(heard[3]), 0.2, 1e-3);
    EXPECT_NEAR(peakOf(heard[4]), 0.3, 1e-3);
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk) << "its channels are free";
}

TEST_F(OutputDevices, DoNotClickWhenTheEngineIsHeldUp) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    advance(0.5);
    record(id);
    for (int round = 0; round < 5; ++round) {
        devices->advance(12 * Frames / Rate);
        for (int i = 0; i < 12; ++i) mixes.render(devices->now());
        advance(0.31);
    }
    EXPECT_LT(largestStep(heard[0]), 0.005); // the tone itself steps by 0.0013
    EXPECT_NEAR(peakOf(heard[0]), 0.1, 1e-3);
}

// The device leaves nothing in reserve when its pace is changed for the first time.
TEST_F(OutputDevices, PlayOnWithNothingToSpare) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    mixes.render(devices->now() + uint64_t(2 * Frames / Rate * 1e9));
    advance(0.2);
    record(id);
    devices->advance(2 * Frames / Rate);
    advance(3);
    // A tone of 100 Hz at 0.1 bends by 1.8e-5.
    for (size_t i = 2; i < heard[0].size(); ++i)
        ASSERT_LT(std::abs(heard[0][i] - 2 * heard[0][i - 1] + heard[0][i - 2]), 1e-4) << i;
}

// A headset has 16,000 frames a second while its microphone is in use.
TEST_F(OutputDevices, AreNoLaterForFewerFrames) {
    AudioDeviceInfo headset = speakers("headset", 1);
    headset.sampleRate = Rate / 3;
    const auto id = devices->plugIn(headset);
    const auto device = HYAudioOutputDevice::deviceWithUID("headset");
    EXPECT_EQ(connect(*device, 0, {0, 0}), AudioOk);
    EXPECT_LE(devices->device(id)->bufferFrames * 3, Frames);
}

// The engine lets its sound fade before it stops; that is to be heard, too.
TEST_F(OutputDevices, PlayWhatAStoppedEngineLeft) {
    const auto id = devices->plugIn(speakers("a", 2));
    const auto device = HYAudioOutputDevice::deviceWithUID("a");
    EXPECT_EQ(connect(*device, 0, {0, 1}), AudioOk);
    advance(0.5);
    mixes.clock->firstHostTime = 0;
    record(id);
    devices->advance(Frames / Rate);
    EXPECT_GT(peakOf(heard[0]), 0.05);
    devices->advance(0.1);
    record(id);
    devices->advance(0.1);
    EXPECT_EQ(peakOf(heard[0]), 0);
    advance(0.2); // begins anew
    record(id);
    advance(0.2);
    EXPECT_NEAR(peakOf(heard[0]), 0.1, 1e-3);
}

// Neither clock is the host's: after an hour the device has played without a gap.
TEST_F(OutputDevices, PlayForAnHourWhateverTheirClock) {
    for (const double drift : {100.0, -100.0}) {
        const QString name = QString::number(drift);
        const auto id = devices->plugIn(speakers(name, 2));
        devices->setDrift(id, drift);
        const auto device = HYAudioOutputDevice::deviceWithUID(name);
        ASSERT_EQ(connect(*device, 0, {0, 1}), AudioOk);
        advance(0.2);
        float last = 0, before = 0, largest = 0;
        int64_t frames = 0;
        devices->setSignal(id, AudioDevices::Output, [&](auto&, uint32_t count, const AudioBufferList& list) {
            for (uint32_t f = 0; f < count; ++f, ++frames) {
                const float now = list[0].samples()[f];
                if (frames > 1) largest = std::max(largest, std::abs(now - 2 * last + before));
                before = std::exchange(last, now);
            }
        });
        advance(Hour);
        EXPECT_NEAR(double(frames), Hour * Rate * (1 + drift / 1e6), 2 * Frames);
        // A tone of 100 Hz bends by no more than 1.8e-5 between neighbours; a lost frame is seventy times as much.
        EXPECT_LT(largest, 1e-4) << drift;
        device->cleanup();
        devices->unplug(id);
    }
}

TEST(SoundServerOutput, MonitorHearsWhatTheEngineMixes) {
    const SoundServer server;
    const auto devices = std::make_shared<PulseAudioDevices>(server.address());
    AudioDevices::setShared(devices);
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }, 30000));
    const auto show = make<Show>();
    const auto source = show->addSource("A", [](int64_t time) { return tone(time); });
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(source);
    EXPECT_EQ(engine->outputs()->connectMix(0, nullptr, {0, 1}), AudioOk);

    UnbrokenSound heard;
    float last = 0, before = 0;
    auto recording = devices->run(devices->deviceForUid("nowhere.monitor")->id, AudioDevices::Input,
                                  [&](auto&, uint32_t frames, const AudioBufferList& list) {
                                      for (uint32_t f = 0; f < frames; ++f) {
                                          const float now = list[0].samples()[f];
                                          const bool isHeard = now != 0 || last != 0,
                                                     goesOn = std::abs(now - 2 * last + before) < 1e-3;
                                          heard.add(isHeard && goesOn && now == list[1].samples()[f]);
                                          before = std::exchange(last, now);
                                      }
                                  });
    EXPECT_TRUE(heard.goesOnFor(48000));
    recording->reset();
    engine->cleanup();
    AudioDevices::setShared(nullptr);
}
