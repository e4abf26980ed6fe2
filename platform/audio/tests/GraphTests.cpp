#include "platform/testing/Signals.h"

#include "platform/testing/Testing.h"
#include "platform/testing/traps/RealtimeTraps.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

constexpr uint32_t Frames = 512;

uint32_t crosspoint(uint32_t input, uint32_t output) {
    return input << 16 | output;
}

// The engine's shape: a source at each input of the matrix, and dynamics that hardly ever act behind each of its
// outputs.
class MixingGraph {
public:
    explicit MixingGraph(uint32_t buses) : buses_(buses), mixer_(graph.addNode(AudioUnitKind::MatrixMixer)) {
        for (const auto side : {AudioScope::Input, AudioScope::Output}) {
            mixer()->setBusCount(side, buses);
            for (uint32_t channel = 0; channel < 2 * buses; ++channel)
                mixer()->setParameter({AudioMixerVolume, side, channel}, 1);
        }
        mixer()->setParameter({AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, 1);
        graph.initialize();
    }

    std::shared_ptr<AudioUnit> mixer() { return graph.unit(mixer_); }

    AudioGraph::Node addSource(uint32_t bus, AudioRenderCallback callback) {
        const auto node = graph.addNode(AudioUnitKind::Varispeed);
        graph.unit(node)->setInputCallback(0, std::move(callback));
        EXPECT_EQ(graph.connect(node, 0, mixer_, bus), AudioOk);
        EXPECT_EQ(graph.update(), AudioOk);
        return node;
    }

    AudioGraph::Node addMix(uint32_t bus) {
        const auto node = graph.addNode(AudioUnitKind::Dynamics);
        const float transparent[] = {20, 40, 10, -90, 0.005f, 0.05f, 0};
        for (uint32_t i = 0; i < 7; ++i) graph.unit(node)->setParameter({i}, transparent[i]);
        EXPECT_EQ(graph.connect(mixer_, bus, node, 0), AudioOk);
        EXPECT_EQ(graph.update(), AudioOk);
        return node;
    }

    void open(uint32_t input, uint32_t output, float gain = 1) {
        for (uint32_t side : {0, 1})
            mixer()->setParameter(
                {AudioMixerVolume, AudioScope::Global, crosspoint(2 * input + side, 2 * output + side)}, gain);
    }

    AudioGraph graph;

private:
    const uint32_t buses_;
    const AudioGraph::Node mixer_;
};

} // namespace

TEST(AudioGraph, RendersASourceOnceForAllMixes) {
    MixingGraph mixing(8);
    int calls = 0;
    mixing.addSource(3, [&, source = numbers()](auto&&... all) {
        ++calls;
        return source(all...);
    });
    const AudioGraph::Node mixes[] = {mixing.addMix(0), mixing.addMix(5), mixing.addMix(7)};
    mixing.open(3, 0);
    mixing.open(3, 5, 0.5f);
    std::vector<std::pair<uint32_t, uint32_t>> noted;
    const Token token = mixing.graph.unit(mixes[1])->addRenderNotification(
        [&](uint32_t flags, auto&, uint32_t bus, auto, auto&) { noted.emplace_back(flags, bus); });

    const auto buffers = makeAudioBufferList(2, Frames);
    for (int tick = 0; tick < 20; ++tick) {
        for (const float gain : {1.0f, 0.5f, 0.0f}) {
            const auto mix = mixes[gain == 1 ? 0 : gain == 0.5f ? 1 : 2];
            uint32_t flags = 0;
            ASSERT_EQ(mixing.graph.render(mix, flags, at(tick * Frames), 0, Frames, *buffers), AudioOk);
            EXPECT_EQ(bool(flags & AudioOutputIsSilence), gain == 0);
            for (uint32_t f = 0; f < Frames; ++f) {
                ASSERT_EQ((*buffers)[0].samples()[f], gain * numbered(tick * Frames + f, 0)) << tick << ' ' << f;
                ASSERT_EQ((*buffers)[1].samples()[f], gain * numbered(tick * Frames + f, 1)) << tick << ' ' << f;
            }
        }
        ASSERT_EQ(calls, tick + 1);
    }
    noted.resize(3);
    EXPECT_EQ(noted, (std::vector<std::pair<uint32_t, uint32_t>>{
                         {AudioPreRender, 0}, {AudioPostRender, 0}, {AudioPreRender, 0}}));
}

TEST(AudioGraph, AddsUpManySources) {
    MixingGraph mixing(16);
    for (uint32_t bus = 0; bus < 15; ++bus) {
        mixing.addSource(bus, numbers());
        mixing.open(bus, 2);
    }
    mixing.mixer()->setParameter({AudioMixerEnable, AudioScope::Input, 4}, 0);
    const auto heard = listen(*mixing.mixer(), 2, Frames, 0, 2);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_FLOAT_EQ(heard[i], 14 * numbered(double(i))) << i;
}

TEST(AudioGraph, SaysWhatIsWrong) {
    AudioGraph graph;
    const auto output = graph.addNode(AudioUnitKind::GenericOutput), effect = graph.addNode(AudioUnitKind::Delay),
               source = graph.addNode(AudioUnitKind::Varispeed);
    const auto buffers = makeAudioBufferList(2, Frames);
    uint32_t flags = 0;
    const auto render = [&](AudioGraph::Node node, uint32_t frames = Frames) {
        return graph.render(node, flags, at(0), 0, frames, *buffers);
    };
    EXPECT_EQ(graph.connect(99, 0, output, 0), AudioNodeNotFound);
    EXPECT_EQ(graph.connect(effect, 0, output, 1), AudioInvalidElement);
    EXPECT_EQ(graph.connect(effect, 0, output, 0), AudioOk);
    EXPECT_EQ(graph.connect(source, 0, output, 0), AudioInvalidConnection) << "taken";
    EXPECT_EQ(graph.connect(output, 0, effect, 0), AudioInvalidConnection) << "a circle";
    EXPECT_EQ(graph.start(), AudioNotInitialized);
    EXPECT_EQ(render(output), AudioNodeNotFound) << "not updated yet";
    EXPECT_EQ(graph.update(), AudioOk);
    EXPECT_EQ(render(output), AudioNotInitialized);
    EXPECT_EQ(graph.initialize(), AudioOk);
    EXPECT_EQ(graph.start(), AudioOk);
    EXPECT_TRUE(graph.isRunning());
    EXPECT_TRUE(graph.unit(source)->isInitialized()) << "also what leads nowhere";
    EXPECT_EQ(render(output), AudioNoConnection);
    EXPECT_EQ(render(output, 5000), AudioBadArgument) << "more than the buffers hold";
    EXPECT_EQ(graph.disconnectInput(effect, 0), AudioNoConnection);
    graph.unit(source)->setInputCallback(0, numbers());
    EXPECT_EQ(graph.connect(source, 0, effect, 0), AudioOk);
    EXPECT_EQ(render(output), AudioNoConnection) << "edits wait for the update";
    EXPECT_EQ(graph.update(), AudioOk);
    EXPECT_EQ(render(output), AudioOk);
    const auto unit = graph.unit(effect);
    EXPECT_EQ(graph.removeNode(effect), AudioOk);
    EXPECT_EQ(graph.update(), AudioOk);
    EXPECT_EQ(render(effect), AudioNodeNotFound);
    EXPECT_EQ(unit->render(flags, at(0), 0, Frames, *buffers), AudioNotInitialized);
}

// A renderer must not notice that others configure, and must not do what real-time threads may not.
TEST(AudioGraph, IsRewiredWhileItPlays) {
    MixingGraph mixing(8);
    mixing.addSource(0, numbers());
    mixing.open(0, 0);
    const auto mix = mixing.addMix(0);

    std::atomic<bool> done{false};
    std::atomic<int> wrong{0}, ticks{0};
    RealtimeTraps traps;
    std::thread renderer([&] {
        const auto buffers = makeAudioBufferList(2, Frames);
        for (double time = 0; !done; time += Frames) {
            uint32_t flags = 0;
            if (mixing.graph.render(mix, flags, at(time), 0, Frames, *buffers)) ++wrong;
            for (uint32_t f = 0; f < Frames; ++f)
                if ((*buffers)[0].samples()[f] != numbered(time + f)) ++wrong;
            ++ticks;
        }
    });

    struct Context { // freed as soon as its node is gone, as callers do
        std::vector<float> samples = std::vector<float>(Frames, 0.25f);
    };
    for (int round = 0; round < 300 || ticks < 300; ++round) {
        auto context = std::make_unique<Context>();
        const uint32_t bus = 1 + uint32_t(round) % 7;
        const auto node = mixing.addSource(bus, [raw = context.get()](auto&, auto&, auto, uint32_t frames, auto& list) {
            for (const auto& buffer : list) std::copy_n(raw->samples.data(), frames, buffer.samples());
            return AudioOk;
        });
        mixing.open(bus, 3);
        const auto other = mixing.graph.addNode(AudioUnitKind::Delay);
        auto metered = std::make_unique<std::atomic<int>>(0);
        Token meter = mixing.graph.unit(node)->addRenderNotification([raw = metered.get()](auto&&...) { ++*raw; });
        mixing.graph.update();
        mixing.graph.unit(node)->setFormat(AudioScope::Input, 0, AudioStreamDescription::planarFloat(44100, 2));
        meter.reset();
        metered.reset();
        if (round % 2) mixing.graph.unit(node)->setInputCallback(0, {});
        mixing.graph.removeNode(node);
        mixing.graph.removeNode(other);
        mixing.graph.update();
        context.reset();
    }
    done = true;
    renderer.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(traps.total(), 0) << traps.first();
}

TEST(AudioGraph, DoesNotWaitWhenNobodyRenders) {
    MixingGraph mixing(128);
    const auto start = std::chrono::steady_clock::now();
    for (uint32_t bus = 0; bus < 128; ++bus) mixing.addSource(bus, numbers());
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    EXPECT_LT(took.count(), 2);
}

TEST(AudioUnit, ShowsNewParametersTogether) {
    MixingGraph mixing(2);
    mixing.addSource(0, tone(0, 48000)); // silence, but there
    mixing.addSource(1, [](auto&, auto&, auto, uint32_t frames, auto& list) {
        for (const auto& buffer : list) std::fill_n(buffer.samples(), frames, 0.5f);
        return AudioOk;
    });
    mixing.open(1, 0, 1);
    const auto mixer = mixing.mixer();
    EXPECT_EQ(listen(*mixer, 1, Frames, 0).back(), 0.5f);
    {
        AudioParameterGroup together(*mixer);
        mixing.open(1, 0, 0);
        EXPECT_EQ(listen(*mixer, 1, Frames, 512).back(), 0.5f) << "an unfinished change is not heard";
        mixing.open(1, 0, 0.5f);
    }
    EXPECT_EQ(listen(*mixer, 1, Frames, 1024).back(), 0.25f);
}

TEST(AudioUnit, CleansWhatEnters) {
    const auto unit = AudioUnit::create(AudioUnitKind::GenericOutput);
    unit->setInputCallback(0, [](auto&, auto&, auto, uint32_t frames, auto& list) {
        const float bad[] = {NAN, INFINITY, -INFINITY, 1e-40f, 1e30f, 0.5f, -0.25f};
        for (const auto& buffer : list)
            for (uint32_t f = 0; f < frames; ++f) buffer.samples()[f] = bad[f % 7];
        return AudioOk;
    });
    unit->initialize();
    const auto heard = listen(*unit, 1, 14);
    EXPECT_EQ(heard, (std::vector<float>{0, 0, 0, 0, 0, 0.5f, -0.25f, 0, 0, 0, 0, 0, 0.5f, -0.25f}));
}

TEST(AudioUnit, StandsAloneAndFeedsOthers) {
    const auto mixer = AudioUnit::create(AudioUnitKind::MatrixMixer),
               output = AudioUnit::create(AudioUnitKind::GenericOutput);
    for (const auto side : {AudioScope::Input, AudioScope::Output}) {
        mixer->setFormat(side, 0, AudioStreamDescription::planarFloat(48000, 4));
        for (uint32_t channel = 0; channel < 4; ++channel) mixer->setParameter({AudioMixerVolume, side, channel}, 1);
    }
    mixer->setParameter({AudioMixerVolume, AudioScope::Global, AudioMatrixMaster}, 1);
    mixer->setParameter({AudioMixerVolume, AudioScope::Global, crosspoint(3, 0)}, 1);
    mixer->setInputCallback(0, numbers());
    EXPECT_EQ(output->connectInput(0, mixer), AudioOk);
    EXPECT_EQ(mixer->connectInput(0, output), AudioInvalidConnection) << "a circle";
    mixer->initialize();
    output->initialize();
    const auto heard = listen(*output, 1);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], numbered(double(i), 3));
}
