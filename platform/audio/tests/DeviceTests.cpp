#include "platform/testing/Signals.h"

#include "platform/audio/AudioBlockBuffer.h"
#include "platform/audio/AudioDeviceUnit.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/testing/Testing.h"
#include "platform/testing/traps/RealtimeTraps.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

AudioDeviceInfo output(const QString& uid, int channels = 2, double rate = 48000) {
    AudioDeviceInfo info;
    info.uid = uid;
    info.name = "Speakers " + uid;
    info.outputChannels = channels;
    info.sampleRate = rate;
    return info;
}
AudioDeviceInfo input(const QString& uid, int channels = 2, double rate = 48000) {
    auto info = output(uid, 0, rate);
    info.inputChannels = channels;
    return info;
}

// Puts simulated devices in the system's place.
class Devices : public ::testing::Test {
protected:
    Devices() { AudioDevices::setShared(devices); }
    ~Devices() override { AudioDevices::setShared(nullptr); }

    std::shared_ptr<AudioDeviceUnit> unit(AudioDevices::Direction direction, AudioDeviceId id,
                                          AudioRenderCallback callback, double rate = 48000) {
        auto unit = AudioDeviceUnit::create(direction);
        EXPECT_EQ(unit->setDevice(id), AudioOk);
        if (direction == AudioDevices::Output) {
            unit->setFormat(AudioScope::Input, 0, AudioStreamDescription::planarFloat(rate, 2));
            unit->setInputCallback(0, std::move(callback));
        } else {
            unit->setFormat(AudioScope::Output, 1, AudioStreamDescription::planarFloat(rate, 2));
            unit->setDeviceInputCallback(std::move(callback));
        }
        EXPECT_EQ(unit->initialize(), AudioOk);
        EXPECT_EQ(unit->start(), AudioOk);
        return unit;
    }

    // Keeps what a channel of the device plays.
    void record(AudioDeviceId id, std::vector<float>& into, uint32_t channel = 0) {
        devices->setSignal(id, AudioDevices::Output,
                           [&into, channel](auto&, uint32_t frames, const AudioBufferList& list) {
                               into.insert(into.end(), list[channel].samples(), list[channel].samples() + frames);
                           });
    }

    const std::shared_ptr<SimulatedAudioDevices> devices = std::make_shared<SimulatedAudioDevices>();
};

} // namespace

TEST_F(Devices, TellsOfEveryChange) {
    std::map<AudioDevices::Property, int> told;
    std::vector<Token> tokens;
    const auto observe = [&](AudioDeviceId id, AudioDevices::Property property) {
        tokens.push_back(devices->observe(id, property, [&told, property] { ++told[property]; }));
    };
    for (auto property : {AudioDevices::DeviceList, AudioDevices::DefaultOutput, AudioDevices::DefaultInput})
        observe(0, property);
    const auto speakers = devices->plugIn(output("a")), microphone = devices->plugIn(input("b")),
               others = devices->plugIn(output("c", 6));
    EXPECT_EQ(told,
              (std::map<AudioDevices::Property, int>{
                  {AudioDevices::DeviceList, 3}, {AudioDevices::DefaultOutput, 1}, {AudioDevices::DefaultInput, 1}}));
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Output), speakers);
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Input), microphone);

    for (auto property :
         {AudioDevices::IsAlive, AudioDevices::HasChanged, AudioDevices::SampleRate, AudioDevices::BufferFrames})
        observe(speakers, property);
    told.clear();
    devices->setSampleRate(speakers, 44100);
    EXPECT_EQ(devices->setBufferFrames(speakers, 100000), AudioOk);
    EXPECT_EQ(devices->device(speakers)->bufferFrames, 4096u);
    EXPECT_EQ(told,
              (std::map<AudioDevices::Property, int>{{AudioDevices::SampleRate, 1}, {AudioDevices::BufferFrames, 1}}));
    told.clear();
    devices->unplug(speakers);
    EXPECT_EQ(told, (std::map<AudioDevices::Property, int>{
                        {AudioDevices::DeviceList, 1}, {AudioDevices::DefaultOutput, 1}, {AudioDevices::IsAlive, 1}}));
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Output), others);
    EXPECT_FALSE(devices->isAlive(speakers));
    EXPECT_EQ(devices->setBufferFrames(speakers, 512), AudioBadDevice);
    EXPECT_EQ(devices->plugIn(output("a")), speakers) << "the same device keeps its id";
}

TEST_F(Devices, PlaysWhatItIsFed) {
    const auto id = devices->plugIn(output("a", 4));
    std::vector<float> first, last;
    record(id, last, 3);
    RealtimeTraps traps;
    const auto player = unit(AudioDevices::Output, id, numbers());
    player->setChannelMap({0, -1, -1, 1});
    devices->advance(1);
    ASSERT_EQ(last.size(), 93u * 512);
    for (size_t i = 0; i < last.size(); ++i) ASSERT_EQ(last[i], numbered(double(i), 1)) << i;
    record(id, first, 1);
    devices->advance(0.1);
    EXPECT_EQ(peakOf(first), 0);
    player->setChannelMap({1, 0});
    player->setParameter({AudioDeviceVolume}, 0.5f);
    first.clear();
    devices->advance(0.1);
    EXPECT_EQ(first[512], 0.5f * numbered(104 * 512, 0));
    devices->unplug(id);
    first.clear();
    devices->advance(1);
    EXPECT_TRUE(first.empty());
    devices->plugIn(output("a", 4));
    devices->advance(1);
    EXPECT_FALSE(first.empty()) << "it goes on when the device is back";
    player->stop();
    first.clear();
    devices->advance(1);
    EXPECT_TRUE(first.empty());
    EXPECT_EQ(traps.total(), 0) << traps.first();
}

TEST_F(Devices, PlaysBothSidesOnItsOnlyChannel) {
    const auto id = devices->plugIn(output("headset", 1));
    std::vector<float> heard;
    record(id, heard);
    const auto player =
        unit(AudioDevices::Output, id,
             [](uint32_t&, const AudioTimeStamp&, uint32_t, uint32_t frames, const AudioBufferList& buffers) {
                 std::fill_n(buffers[0].samples(), frames, 0.0f);
                 std::fill_n(buffers[1].samples(), frames, 0.5f);
                 return AudioOk;
             });
    devices->advance(0.1);
    EXPECT_EQ(peakOf(heard), 0.25f);
}

TEST_F(Devices, ChangesVolumeAndChannelsWithoutAClick) {
    const auto id = devices->plugIn(output("a"));
    std::vector<float> heard;
    record(id, heard);
    const auto player = unit(AudioDevices::Output, id, tone(100, 48000));
    const std::function<void()> changes[] = {[&] { player->setParameter({AudioDeviceVolume}, 0); },
                                             [&] { player->setParameter({AudioDeviceVolume}, 1); },
                                             [&] {
                                                 player->setChannelMap({-1, 0});
                                             },
                                             [&] {
                                                 player->setChannelMap({1, 0});
                                             }};
    for (int round = 0; round < 5; ++round) {
        for (const auto& change : changes) {
            devices->advance(0.05);
            change();
        }
    }
    for (size_t i = 1; i < heard.size(); ++i) ASSERT_LT(std::abs(heard[i] - heard[i - 1]), 0.01f) << i;
}

TEST_F(Devices, PlaysAnyRate) {
    const auto id = devices->plugIn(output("a", 2, 44100));
    std::vector<float> heard;
    record(id, heard);
    const auto player = unit(AudioDevices::Output, id, tone(1000, 48000));
    devices->advance(1);
    const auto levels = spectrum(heard);
    EXPECT_LT(strongestBeside(levels, 1000, 44100), -96);
    EXPECT_NEAR(*std::max_element(levels.begin(), levels.end()), decibels(0.5), 0.5);
}

TEST_F(Devices, RecordsWhatTheyHear) {
    const auto id = devices->plugIn(input("b", 4));
    devices->setBufferFrames(id, 256);
    devices->setSignal(id, AudioDevices::Input,
                       [](const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& list) {
                           for (uint32_t i = 0; i < list.count; ++i)
                               for (uint32_t f = 0; f < frames; ++f)
                                   list[i].samples()[f] = numbered(time.sampleTime + f, i) / float(1 + i / 2);
                       });
    const auto buffers = makeAudioBufferList(2, 256);
    std::vector<float> left, right;
    left.reserve(100000), right.reserve(100000);
    std::shared_ptr<AudioDeviceUnit> recorder;
    int wrong = 0;
    RealtimeTraps traps;
    recorder =
        unit(AudioDevices::Input, id, [&](auto&, const AudioTimeStamp& time, uint32_t bus, uint32_t frames, auto&) {
            uint32_t flags = 0;
            wrong += recorder->render(flags, time, bus, frames, *buffers) != AudioOk;
            left.insert(left.end(), (*buffers)[0].samples(), (*buffers)[0].samples() + frames);
            right.insert(right.end(), (*buffers)[1].samples(), (*buffers)[1].samples() + frames);
            return AudioOk;
        });
    recorder->setChannelMap({3, 0});
    devices->advance(1);
    EXPECT_EQ(wrong, 0);
    ASSERT_EQ(left.size(), 187u * 256);
    for (size_t i = 0; i < left.size(); ++i) {
        ASSERT_EQ(left[i], numbered(double(i), 3) / 2) << i;
        ASSERT_EQ(right[i], numbered(double(i), 0)) << i;
    }
    recorder->stop();
    EXPECT_EQ(traps.total(), 0) << traps.first();
    uint32_t flags = 0;
    EXPECT_NE(recorder->render(flags, at(0), 1, 256, *buffers), AudioOk) << "nothing was recorded";
}
