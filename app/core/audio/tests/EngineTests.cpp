#include "Show.h"
#include "app/core/audio/inputs/HYDeviceAudioSourceGenericSubgraph.h"
#include "platform/testing/traps/RealtimeTraps.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PreciseTimer.h"

using namespace vela;
using namespace vela::testing;

namespace {

// The mix is never ahead of the host's clock, and comes up to it however often a busy machine holds it up. The engine
// was made at `madeAt`, and began between then and its first buffer.
void expectInStep(const HYAudioGraph& engine, const HYAudioRingBuffer& ring, double rate, double madeAt) {
    const double latest = double(engine.mixClock()->firstHostTime) / 1e9, buffer = 512 / rate;
    EXPECT_TRUE(spinUntil([&] { return double(endOf(ring)) / rate >= hostSeconds() - latest - buffer; }, 30000));
    const double rendered = double(endOf(ring)) / rate;
    EXPECT_LE(rendered, hostSeconds() - madeAt + 2 * buffer);
}

} // namespace

TEST(Engine, RendersASourceOnceForAllMixes) {
    const auto show = make<Show>();
    const auto source = show->addSource("A", tone);
    const auto engine = make<HYAudioGraph>(show->context());
    const auto minus = engine->createMixMinusSources({source});
    ASSERT_TRUE(minus);
    engine->sources().connect(source);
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
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(steady);
    const auto master = engine->ringBufferForMix(0);
    const auto watcher = engine->createMix();
    const auto other = show->addSource("other", [](int64_t) { return 0.25f; });
    watcher->addMinusSource(other);
    const auto watched = engine->ringBufferForMix(watcher->mixID());
    const int64_t from = endOf(*master) + 2048;
    spinUntil([&] { return endOf(*watched) > from; });

    for (int round = 0; round < 8; ++round) {
        engine->sources().connect(other);
        engine->sources().restart(engine->sources().connect(other));
        const auto mix = engine->createMixMinusSources({steady});
        ASSERT_TRUE(mix);
        mix->mute = round % 2;
        engine->sources().disconnect(other);
        EXPECT_TRUE(engine->destroyMixConfiguration(mix));
    }
    const auto heard = read(*watched, from, uint32_t(endOf(*watched) - from));
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], tone(from + int64_t(i))) << i;
}

TEST(Engine, NothingClicks) {
    const auto show = make<Show>();
    const auto level = [](int64_t) { return 0.5f; };
    const auto source = show->addSource("A", level);
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(source);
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
                 {"disconnect", [&] { engine->sources().disconnect(source); }, 0},
                 {"connect", [&] { engine->sources().connect(source); }, 0.25f},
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
    EXPECT_EQ(read(*master, endOf(*master), 1).back(), 0.5f);
    engine->cleanup();
    const auto all = read(*master, from, uint32_t(endOf(*master) - from));
    EXPECT_LT(largestStep(all), 0.5f / 256);
    EXPECT_LT(std::abs(all.back()), 0.5f / 256);
}

// Ten seconds at a rate that no timer fits, with a real-time thread that behaves.
TEST(Engine, KeepsItsRate) {
    const auto show = make<Show>(44100);
    const auto pushed = show->addSource("pushed");
    const double madeAt = hostSeconds();
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(pushed);
    engine->sources().connect(show->addSource("own", tone));
    engine->createMix();
    const auto buffer = SampleBuffer::audio(AudioStreamDescription::interleaved(48000, 2, 16), 480,
                                            QByteArray(480 * 4, 1), MediaTime::zero());
    const RealtimeTraps traps;
    HYPreciseTimer producer(0.01, [&](uint64_t) { pushed->provider->push(buffer); });
    producer.startTimer();

    const auto ring = engine->ringBufferForMix(0);
    std::this_thread::sleep_for(std::chrono::seconds(10));
    expectInStep(*engine, *ring, 44100, madeAt);
    EXPECT_TRUE(spinUntil([&] { return std::abs(show->audioEngineDriftMeter()->seconds()) < 0.03; }, 30000));
    producer.stopTimerSync();
    EXPECT_EQ(traps.total(), 0) << traps.first();
}

// The thread is held up from inside a render.
TEST(Engine, CatchesUpAfterAStall) {
    const auto show = make<Show>(44100);
    std::atomic<bool> stalls{false};
    const auto source = show->addSource("A", [&](int64_t sampleTime) {
        if (stalls.exchange(false)) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return float(sampleTime % 4096) / 8192;
    });
    const double madeAt = hostSeconds();
    const auto engine = make<HYAudioGraph>(show->context());
    const auto ring = engine->ringBufferForMix(0);
    engine->sources().connect(source);
    const int64_t from = endOf(*ring) + 1024;
    read(*ring, from, 512);
    stalls = true;
    const auto heard = read(*ring, from, 44100);
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], float((from + int64_t(i)) % 4096) / 8192) << i;
    expectInStep(*engine, *ring, 44100, madeAt);
}

// Live inputs whose buffer ran dry or over are soon in time again, a film goes on where it was, and none of them is put
// in place anew. The producers run in step with the engine, so that only the one stall can break anything.
TEST(Engine, InputsAreInTimeAgainAfterAStall) {
    const auto show = make<Show>();
    const auto dry = show->addSource("dry"), full = show->addSource("full");
    const auto film = make<Source>("film", AudioInputKind::Movie);
    show->addSource(film);
    const auto block = SampleBuffer::audio(AudioStreamDescription::interleaved(48000, 2, 16), 512,
                                           QByteArray(512 * 4, 1), MediaTime::zero());
    std::atomic<bool> feeds{false}, stalls{false};
    std::map<Ref<Source>, Ref<HYAudioSubgraph>> before;
    int64_t fedAt = -1;
    const auto culprit = show->addSource("culprit", [&](int64_t time) {
        if (!feeds || time % 512 != 0 || std::exchange(fedAt, time) == time) return 0.0f;
        for (const auto& source : {dry, full, film}) source->provider->push(block);
        if (stalls.exchange(false)) {
            for (int i = 0; i < 72; ++i) full->provider->push(block);
            std::this_thread::sleep_for(std::chrono::milliseconds(150));
        }
        return 0.0f;
    });
    const auto engine = make<HYAudioGraph>(show->context());
    for (const auto& source : {culprit, dry, full, film}) before[source] = engine->sources().connect(source);
    // The subgraphs learn their rate here: it can't be set from inside a render.
    for (const auto& source : {dry, full, film})
        source->provider->push(SampleBuffer::audio(block->format->audio, 0, {}, MediaTime::zero()));
    feeds = true;
    const auto ring = engine->ringBufferForMix(0);
    read(*ring, endOf(*ring), 9600); // all of them play
    stalls = true;
    const auto waiting = [](const Ref<Source>& source) {
        return std::dynamic_pointer_cast<HYDeviceAudioSourceGenericSubgraph>(source->subgraph())
            ->prefetchedAudioSamples();
    };
    EXPECT_TRUE(spinUntil([&] { return waiting(full) > 30000; }, 30000));
    for (const auto& source : {dry, full}) EXPECT_TRUE(spinUntil([&] { return waiting(source) < 4096; }, 30000));
    for (const auto& [source, subgraph] : before) EXPECT_EQ(source->subgraph(), subgraph);
    engine->cleanup();
}

TEST(Engine, AnswersByTheHostsTime) {
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    engine->sources().connect(show->addSource("A", tone));
    const auto ring = engine->ringBufferForMix(0);
    read(*ring, 0, 9600);
    const uint64_t first = engine->mixClock()->firstHostTime;
    const auto planar = engine->internalStreamBasicDescription(), interleaved = engine->streamBasicDescription();
    const auto fetch = [&](const AudioBufferList& list, const AudioStreamDescription& format, uint64_t start,
                           uint64_t offset, double patience = 0) {
        for (auto& buffer : list) std::fill_n(buffer.samples(), buffer.byteSize / sizeof(float), 7.0f);
        return engine->fillAudioBufferList(list, &format, 0, start, offset, 480, patience);
    };
    // Requests that follow each other fit together to the sample.
    const auto list = makeAudioBufferList(2, 480);
    for (uint64_t offset = 4800; offset < 9600; offset += 480) {
        ASSERT_EQ(fetch(*list, planar, first, offset), 0);
        ASSERT_EQ(list->buffers[0].samples()[0], tone(int64_t(offset)));
        ASSERT_EQ(list->buffers[1].samples()[479], tone(int64_t(offset) + 479));
    }
    const OwnedAudioBufferList stereo(AudioBufferListCreate(1, 2, 480 * sizeof(float)));
    ASSERT_EQ(fetch(*stereo, interleaved, first, 4800), 0);
    EXPECT_EQ(stereo->buffers[0].samples()[2 * 100], tone(4900));
    // Half of it lies before the engine's start.
    ASSERT_EQ(fetch(*list, planar, first - 5'000'000, 0), 0);
    EXPECT_EQ(list->buffers[0].samples()[239], 0);
    EXPECT_NE(list->buffers[0].samples()[479], 7);

    const auto now = uint64_t(endOf(*ring));
    EXPECT_EQ(fetch(*list, planar, first, now + 60 * 48000), 3);
    EXPECT_EQ(list->buffers[0].samples()[0], 0);
    EXPECT_EQ(fetch(*list, planar, first, now + 9600, 30.0), 0); // waits
    // A fetch also waits for a stretch whose beginning is there already.
    for (int i = 0; i < 20; ++i) {
        const auto offset = uint64_t(endOf(*ring)) - 100;
        ASSERT_EQ(fetch(*list, planar, first, offset, 30.0), 0);
        ASSERT_EQ(list->buffers[0].samples()[479], tone(int64_t(offset) + 479));
    }
    EXPECT_EQ(fetch(*stereo, planar, first, 0), -50);
    EXPECT_EQ(fetch(*list, AudioStreamDescription::planarFloat(44100, 2), first, 0), 4);
    EXPECT_EQ(engine->fillAudioBufferList(*list, nullptr, 0, first, 0, 480, 0), 1);
    EXPECT_EQ(engine->fillAudioBufferList(*list, &planar, HYAudioNoMix, first, 0, 480, 0), 0);
}

// While nobody is connected the engine renders several buffers at a time. Whoever comes then must find all that is due
// rendered: a source would be asked for sound of the past, and a reader would find its first sound late.
TEST(Engine, IsInTimeForWhoeverComesInARest) {
    const auto show = make<Show>();
    std::atomic<int64_t> firstAsked{-1};
    const auto source = show->addSource("A", [&](int64_t sampleTime) {
        int64_t none = -1;
        firstAsked.compare_exchange_strong(none, sampleTime);
        return 0.5f;
    });
    const auto engine = make<HYAudioGraph>(show->context());
    const auto clock = engine->mixClock();
    const auto due = [&] { return int64_t(double(hostTime() - clock->firstHostTime) * 48000 / 1e9); };
    std::shared_ptr<HYAudioRingBuffer> ring;
    const struct {
        const char* name;
        std::function<void()> come, go;
    } users[] = {{"source", [&] { engine->sources().connect(source); }, [&] { engine->sources().disconnect(source); }},
                 {"ring", [&] { ring = engine->ringBufferForMix(0); }, [&] { ring = nullptr; }},
                 {"recording", [&] { engine->startRecording(); }, [&] { engine->stopRecording(); }}};
    ASSERT_TRUE(spinUntil([&] { return clock->firstHostTime != 0; }));
    for (int round = 0; round < 5; ++round)
        for (const auto& [name, come, go] : users) {
            SCOPED_TRACE(name);
            firstAsked = -1;
            int64_t atRest = 0;
            ASSERT_TRUE(spinUntil([&] { return (atRest = due()) > clock->sampleTime + 2 * 512 + 256; }));
            come();
            EXPECT_GE(clock->sampleTime + 512 + 256, atRest);
            go();
            EXPECT_TRUE(firstAsked < 0 || firstAsked + 256 >= atRest) << firstAsked << " " << atRest;
        }
}
