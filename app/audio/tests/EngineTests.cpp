#include "Show.h"
#include "testing/traps/RealtimeTraps.h"

#include <cmath>

using namespace vela;
using namespace vela::testing;

TEST(Engine, RendersASourceOnceForAllMixes) {
    const auto show = make<Show>();
    const auto source = show->addSource("A", tone);
    const auto engine = make<HYAudioGraph>(show);
    const auto minus = engine->createMixMinusSources({source});
    ASSERT_TRUE(minus);
    engine->connectSource(source);
    const auto master = engine->ringBufferForMix(0), without = engine->ringBufferForMix(minus->mixID());

    const int64_t from = endOf(*master) + 2048;
    const auto heard = read(*master, from, 24000), missing = read(*without, from, 24000);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], tone(from + int64_t(i))) << i;
    EXPECT_EQ(missing, std::vector<float>(missing.size()));
    EXPECT_LE(*source->renders, int(endOf(*master) / 512) + 1);
}

// Whatever is done to one source or mix, the others play on, sample for sample.
TEST(Engine, ChangesDisturbNobodyElse) {
    const auto show = make<Show>();
    const auto steady = show->addSource("steady", tone);
    const auto engine = make<HYAudioGraph>(show);
    engine->connectSource(steady);
    const auto master = engine->ringBufferForMix(0);
    const auto watcher = engine->createMix();
    const auto other = show->addSource("other", [](int64_t) { return 0.25f; });
    watcher->addMinusSource(other);
    const auto watched = engine->ringBufferForMix(watcher->mixID());
    const int64_t from = endOf(*watched) + 1024;
    spinUntil([&] { return endOf(*watched) > from; });

    for (int round = 0; round < 8; ++round) {
        engine->connectSource(other);
        engine->restartInputSubgraph(engine->connectSource(other));
        const auto mix = engine->createMixMinusSources({steady});
        ASSERT_TRUE(mix);
        mix->mute = round % 2;
        engine->disconnectSource(other);
        EXPECT_TRUE(engine->destroyMixConfiguration(mix));
    }
    const auto heard = read(*watched, from, uint32_t(endOf(*watched) - from));
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], tone(from + int64_t(i))) << i;
}

TEST(Engine, NothingClicks) {
    const auto show = make<Show>();
    const auto level = [](int64_t) { return 0.5f; };
    const auto source = show->addSource("A", level);
    const auto engine = make<HYAudioGraph>(show);
    engine->connectSource(source);
    const auto mix = engine->createMix();
    const auto ring = engine->ringBufferForMix(mix->mixID());
    const auto master = engine->ringBufferForMix(0);
    const int64_t from = endOf(*master);
    const auto row = mix->layerRepresentations.at(0);
    mix->followsMasterMixLayerVolumes = false;
    struct {
        const char* name;
        std::function<void()> step;
        float level; // afterwards
    } steps[] = {{"mute", [&] { mix->mute = true; }, 0},
                 {"unmute", [&] { mix->mute = false; }, 0.5f},
                 {"row volume", [&] { row->volume = 0.1; }, 0.05f},
                 {"row mute", [&] { row->mute = true; }, 0},
                 {"row solo", [&] { row->solo = true; }, 0.05f},
                 {"output volume", [&] { mix->outputVolume = 0.5; }, 0.025f},
                 {"louder", [&] { row->volume = 1; }, 0.25f},
                 {"minus", [&] { mix->addMinusSource(source); }, 0},
                 {"no minus", [&] { mix->removeMinusSource(source); }, 0.25f},
                 {"solo source", [&] { mix->setSoloSource(show->addSource("B", level)); }, 0},
                 {"no solo source", [&] { mix->setSoloSource(nullptr); }, 0.25f},
                 {"disconnect", [&] { engine->disconnectSource(source); }, 0},
                 {"connect", [&] { engine->connectSource(source); }, 0.25f},
                 {"another mix", [&] { engine->destroyMixConfiguration(engine->createMix()); }, 0.25f}};
    for (const auto& [name, step, expected] : steps) {
        const int64_t begin = endOf(*ring);
        step();
        const int64_t done = endOf(*ring);
        const auto heard = read(*ring, begin, uint32_t(done - begin) + 2048);
        EXPECT_LT(largestStep(heard), 0.5f / 256) << name;
        EXPECT_FLOAT_EQ(heard.back(), expected) << name;
    }
    engine->destroyMixConfiguration(mix);
    const int64_t end = endOf(*ring);
    const auto last = read(*ring, end - 4096, 4096);
    EXPECT_LT(largestStep(last), 0.5f / 256);
    EXPECT_LT(std::abs(last.back()), 0.5f / 256); // the sound has ended, and was not cut off
    EXPECT_LT(largestStep(read(*master, from, uint32_t(endOf(*master) - from))), 0.5f / 256);
}
