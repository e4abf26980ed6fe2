#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/LeavingSources.h"
#include "platform/object/ListController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct Microphone : AudibleSource {
    using AudibleSource::AudibleSource, AudibleSource::connectToMixer, AudibleSource::disconnectFromMixer;
    HYSourceCategory category() const override { return HYSourceCategory::Audio; }
    // At the pace of a real one.
    void hum() {
        if (hostSeconds() < due) return;
        due = std::max(due, hostSeconds() - 0.1) + 1024.0 / 48000;
        const std::vector<float> samples(2 * 1024, 0.5f);
        deliverAudio(SampleBuffer::audio(audioEngine()->internalStreamBasicDescription(), 1024,
                                         QByteArray(reinterpret_cast<const char*>(samples.data()), 2 * 1024 * 4),
                                         MediaTime(std::exchange(position, position + 1024), 48000)));
    }
    int64_t position = 0;
    double due = 0;
};

struct Fader : Object, AudioLayer {
    Fader(float volume, HYLiveState state) : volume(volume), state(state) {}
    AudioState audioState() const override { return {"layer", true, volume, 0.5f, state}; }
    void setUserControlVolume(float now) override {
        volume = now;
        NotificationCenter::shared().post(HYLayerChangeNotification, this,
                                          {{HYLayerChangeNotificationChange, "userControlVolume"}});
    }
    Ref<HYAudioSource> connectedAudioSource() const override { return nullptr; }
    std::atomic<float> volume;
    const HYLiveState state;
};

struct AudibleSourceTest : ::testing::Test {
    AudibleSourceTest() {
        show->audioMixer = make<HYAudioGraph>(HYAudioGraph::Context{.layersController = make<ListController>()});
    }
    ~AudibleSourceTest() override { show->audioMixer->cleanup(); }
    const Ref<Show> show = make<Show>();
    const Ref<Microphone> source = make<Microphone>(show);
    const Ref<Fader> quiet = make<Fader>(0.5f, HYLiveState::Live), loud = make<Fader>(1.0f, HYLiveState::LiveShutdown);
};

} // namespace

TEST_F(AudibleSourceTest, IsHeardAsItsLoudestLayerOnAirTimesItsGain) {
    source->connectToMixer();
    const auto heard = [&] { return float(source->subgraph()->volume); };
    const auto previewed = make<Fader>(2.0f, HYLiveState::Preview);
    EXPECT_FALSE(source->unmuteLayer(nullptr));
    for (const auto& layer : {quiet, quiet, previewed}) EXPECT_TRUE(source->unmuteLayer(layer));
    EXPECT_EQ(heard(), 0.25f);
    source->unmuteLayer(loud);
    source->gain = 1.5;
    EXPECT_EQ(heard(), 0.75f);
    loud->setUserControlVolume(0.1f);
    EXPECT_EQ(heard(), 0.375f);
    for (const auto& layer : {loud, loud, previewed, quiet}) EXPECT_TRUE(source->muteLayer(layer));
    EXPECT_FALSE(source->muteLayer(quiet));
    EXPECT_TRUE(source->muted());
    EXPECT_EQ(source->subgraph()->unmutedClients, 0);
    EXPECT_EQ(heard(), 0);
}

TEST_F(AudibleSourceTest, LayersAreHeardWheneverItIsConnected) {
    EXPECT_FALSE(source->unmuteLayer(loud));
    for (int round = 0; round < 2; ++round) {
        source->connectToMixer();
        EXPECT_FALSE(source->muted());
        EXPECT_EQ(source->subgraph()->unmutedClients, 1);
        EXPECT_TRUE(spinUntil(
            [&] {
                source->hum();
                return source->meterValues()->peak.own[0] > -12;
            },
            30000));
        round ? source->cleanup() : source->disconnectFromMixer();
        EXPECT_TRUE(source->muted());
        EXPECT_TRUE(show->audioMixer->sources().all().empty());
        EXPECT_EQ(source->levelMeterAverage().peak.own[0], -INFINITY);
    }
}

// As when one show closes while another one is on air.
TEST_F(AudibleSourceTest, ManyThatLeaveTogetherAreWaitedForOnce) {
    const auto timeToLeave = [&](bool together) {
        QList<Ref<HYSource>> leaving;
        for (int i = 0; i < 30; ++i) {
            const auto microphone = make<Microphone>(show);
            microphone->connectToMixer();
            leaving.append(microphone);
        }
        const double begin = hostSeconds();
        if (together) fadeOutSources(*show, leaving);
        for (const auto& each : leaving) each->cleanup();
        return hostSeconds() - begin;
    };
    EXPECT_LT(timeToLeave(true) * 1.5, timeToLeave(false)); // to be taken out takes them time, too
    EXPECT_TRUE(show->audioMixer->sources().all().empty());
}

TEST_F(AudibleSourceTest, GainWaitsWhileItIsOffAndSurvivesSaving) {
    source->gain = 1.6;
    source->gainActive = false;
    source->gainActive = false;
    const auto copy = make<Microphone>(show);
    copy->setIdentifier(source->identifier());
    ASSERT_TRUE(copy->setupWithProperties(source->dictionaryRepresentation()));
    EXPECT_EQ(copy->gain(), 1);
    copy->gainActive = true;
    EXPECT_EQ(copy->gain(), 1.6);

    for (const auto& [sent, taken] : {std::pair(3.5, 2.0), {double(NAN), 2.0}, {-1, 0}}) {
        source->updateWithAPIData({{"gain", sent}});
        EXPECT_EQ(source->gain(), taken);
        EXPECT_TRUE(source->gainActive());
    }
}
