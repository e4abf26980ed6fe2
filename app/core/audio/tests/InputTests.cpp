#include "Show.h"
#include "app/core/audio/inputs/HYDeviceAudioSourceEffectsSubgraph.h"
#include "app/core/audio/inputs/HYMovieSourceAudioSubgraph.h"
#include "app/core/audio/units/AudioUnitParameterView.h"

#include <QSlider>

using namespace vela;
using namespace vela::testing;

namespace {

AudioTimeStamp at(double sampleTime) {
    AudioTimeStamp time;
    time.sampleTime = sampleTime;
    time.hostTime = uint64_t(sampleTime / 48000 * 1e9);
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;
    return time;
}

// A playout that is pulled by hand. What is stored counts 1, 2, 3 …
struct Playout {
    explicit Playout(uint32_t safetyOffset, bool isStamped = false)
        : playout(1 << 20, safetyOffset, isStamped, make<HYAudioErrorReporter>(), "test") {}
    // It came so many frames before the next render.
    void store(uint32_t frames, double earlier = 0) {
        const auto list = makeAudioBufferList(1, frames);
        for (uint32_t f = 0; f < frames; ++f) list->buffers[0].samples()[f] = float(++stored);
        ASSERT_TRUE(playout.buffer.write(*list, frames, at(time - earlier)));
    }
    // The first and the last sample of the right channel.
    std::pair<float, float> render() {
        flags = 0;
        playout.render(*unit, flags, at(time), 512, *list);
        time += 512;
        return {list->buffers[1].samples()[0], list->buffers[1].samples()[511]};
    }
    using Ends = std::pair<float, float>;
    static constexpr float Slope = 64; // frames in which sound goes and comes back
    InputPlayout playout;
    std::shared_ptr<AudioUnit> unit = AudioUnit::create(AudioUnitKind::Varispeed);
    OwnedAudioBufferList list = makeAudioBufferList(2, 512);
    uint32_t flags = 0;
    double time = 0;
    int stored = 0;
};

} // namespace

TEST(InputPlayout, WaitsForTheSafetyOffset) {
    Playout input(2048);
    EXPECT_EQ(input.render(), Playout::Ends(0, 0)); // nothing there: does not count
    input.store(4096);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(input.render(), Playout::Ends(0, 0)) << i;
        EXPECT_TRUE(input.flags & AudioOutputIsSilence);
    }
    EXPECT_EQ(input.render(), Playout::Ends(1 / Playout::Slope, 512));
    input.playout.isPaused = true;
    EXPECT_EQ(input.render(), Playout::Ends(512 - 512 / Playout::Slope, 0));
    EXPECT_FALSE(input.flags & AudioOutputIsSilence);
    EXPECT_EQ(input.render(), Playout::Ends(0, 0));
    EXPECT_TRUE(input.flags & AudioOutputIsSilence);
    input.playout.isPaused = false;
    EXPECT_EQ(input.render(), Playout::Ends(513 / Playout::Slope, 1024));
}

TEST(InputPlayout, PlaysWhatIsThereWhenItRunsDry) {
    Playout input(0);
    input.store(256 + 512);
    input.render();
    EXPECT_EQ(input.render(), Playout::Ends(513, 0));
    EXPECT_FALSE(input.flags & AudioOutputIsSilence);
    EXPECT_EQ(input.render(), Playout::Ends(0, 0));
    input.store(512);
    EXPECT_EQ(input.render(), Playout::Ends(769 / Playout::Slope, 1280)); // at once, as films want it

    Playout live(1024);
    live.store(1024);
    for (int i = 0; i < 5; ++i) live.render(); // silence, silence, sound, sound, nothing
    live.store(512);
    live.render();
    EXPECT_TRUE(live.flags & AudioOutputIsSilence); // gets its reserve back
    live.store(512);
    live.render();
    EXPECT_FALSE(live.flags & AudioOutputIsSilence);
}

TEST(InputPlayout, RunsDryWithoutAClick) {
    Playout input(0);
    const auto level = makeAudioBufferList(2, 500);
    for (const auto& buffer : *level) std::fill_n(buffer.samples(), 500, 0.5f);
    std::vector<float> heard;
    for (int i = 0; i < 40; ++i) {
        const bool isThere = i % 4 == 3 || input.playout.buffer.write(*level, 500, at(0));
        ASSERT_TRUE(isThere);
        input.playout.isPaused = i % 16 == 9;
        input.render();
        heard.insert(heard.end(), input.list->buffers[0].samples(), input.list->buffers[0].samples() + 512);
    }
    EXPECT_LT(largestStep(heard), 0.009f);
    EXPECT_EQ(*std::min_element(heard.begin(), heard.end()), 0);
}

// Sound that piled up is left out, and what was there before fades into what follows.
TEST(InputPlayout, LeavesOutWhatStaysLate) {
    Playout live(1024), film(0);
    for (auto* input : {&live, &film}) {
        input->store(9600);
        float heard = 0, leap = 0, sharpest = 0;
        for (int i = 0; i < 3 * 48000 / 512; ++i) {
            input->store(512);
            const auto [first, last] = input->render();
            const float before = std::exchange(heard, last);
            if (i < 4) continue;
            leap = std::max(leap, last - before - 512);
            for (int f = 1; f < 512; ++f)
                sharpest =
                    std::max(sharpest, input->list->buffers[1].samples()[f] - input->list->buffers[1].samples()[f - 1]);
        }
        EXPECT_NEAR(leap, input == &live ? 9600 : 0, 512);
        EXPECT_LT(sharpest, 50);
        EXPECT_EQ(float(input->playout.framesPlayed()), heard);
    }
}

// What a producer kept while it was held up comes at once, at any time between two renders.
TEST(InputPlayout, IsAsLateAfterAStallAsBefore) {
    for (const double earlier : {0, 200, 500}) {
        Playout input(2048);
        input.time = 48000;
        double late = NAN;
        const auto play = [&](int renders, int buffers) {
            for (int i = 0; i < renders; ++i) {
                for (int j = 0; j < buffers; ++j) input.store(512, earlier);
                const double now = input.time;
                late = now - input.render().first;
            }
        };
        play(30, 1);
        const double before = late;
        play(14, 0);
        play(1, 15);
        play(1, 1);
        EXPECT_NEAR(late, before, 96) << earlier;
    }
}

// As a camera does that sends its first buffer, and the next when it is ready.
TEST(InputPlayout, GetsItsReserveAfterAHaltingStart) {
    Playout input(2048);
    input.store(512);
    for (int i = 0; i < 20; ++i) input.render();
    for (int i = 0; i < 10; ++i) {
        input.store(512);
        input.render();
    }
    EXPECT_GE(input.playout.buffer.storedFrames(), 1536u);
    EXPECT_FALSE(input.flags & AudioOutputIsSilence);
}

// A producer that is held up each second, longer than its reserve lasts, and then delivers all at once.
TEST(InputPlayout, KeepsMoreWhileTheMachineIsRough) {
    Playout input(1024);
    const auto gapsIn = [&](int seconds, int buffersHeldUp) {
        int gaps = 0;
        for (int i = 0; i < seconds * 94; ++i) {
            const int place = i % 94;
            if (place >= buffersHeldUp) input.store(512 * (place == buffersHeldUp ? buffersHeldUp + 1 : 1));
            input.render();
            gaps += input.flags & AudioOutputIsSilence ? 1 : 0;
        }
        return gaps;
    };
    gapsIn(1, 0);
    EXPECT_GT(gapsIn(5, 4), 0);
    EXPECT_EQ(gapsIn(20, 4), 0);
    EXPECT_GT(input.playout.buffer.storedFrames(), 2048u);
    EXPECT_EQ(gapsIn(70, 0), 0);
    EXPECT_LE(input.playout.buffer.storedFrames(), 1536u);
}

// A camera whose clock is 200 ppm off, for an hour. Its sound is always as late, whichever buffer comes before the
// other.
TEST(InputPlayout, FollowsAProducerForLong) {
    for (const double drift : {-2e-4, 2e-4}) {
        Playout input(2048);
        const auto block = makeAudioBufferList(2, 480);
        double produced = 0, rendered = 0, owed = 0, least = INFINITY, most = 0;
        int gaps = 0;
        float rate = 1;
        for (; rendered < 3600 * 48000.0; rendered += 512) {
            for (; produced < rendered * (1 + drift) + 480; produced += 480)
                ASSERT_TRUE(input.playout.buffer.write(*block, 480, at(produced / (1 + drift))));
            input.unit->parameter({AudioVarispeedRate}, rate);
            // The unit asks for as much as its rate makes it need.
            owed += 512 * double(rate);
            const auto frames = uint32_t(owed);
            owed -= frames;
            uint32_t flags = 0;
            const auto list = makeAudioBufferList(2, frames);
            input.playout.render(*input.unit, flags, at(rendered), frames, *list);
            gaps += rendered > 48000 && flags & AudioOutputIsSilence;
            if (rendered < 30 * 48000) continue;
            const double late = rendered * (1 + drift) - double(input.playout.framesPlayed());
            least = std::min(least, late);
            most = std::max(most, late);
        }
        EXPECT_EQ(gaps, 0) << drift;
        EXPECT_LT(most, 2048);
        EXPECT_LT(most - least, 48);
    }
}

// A producer with the engine's own clock is not changed by a hair, however unevenly its thread wakes.
TEST(InputPlayout, PassesWhatIsInTimeAsItIs) {
    Playout input(2048);
    for (int i = 0; i < 60 * 94; ++i) {
        input.store(512, 100 - i * 37 % 60);
        input.render();
        float speed = 0;
        input.unit->parameter({AudioVarispeedRate}, speed);
        ASSERT_EQ(speed, 1) << i;
    }
}

// Sound comes ahead, stamped. It is heard at its time however it came, follows stamps that drift, and leaps with them.
TEST(InputPlayout, PlaysStampedSoundAtItsTime) {
    Playout input(0, true);
    double stamped = 4800; // frames of the host's time
    const auto store = [&](uint32_t frames, double spacing) {
        const auto list = makeAudioBufferList(1, frames);
        for (uint32_t f = 0; f < frames; ++f) list->buffers[0].samples()[f] = float(stamped + f);
        ASSERT_TRUE(input.playout.buffer.write(*list, frames, at(stamped)));
        stamped += frames * spacing;
    };
    double now = 0, rate = 1, owed = 0;
    // How many frames the sound is late; none in silence.
    const auto lateness = [&]() -> std::optional<double> {
        owed += 512 * rate;
        const auto frames = uint32_t(owed);
        owed -= frames;
        const auto list = makeAudioBufferList(2, frames);
        uint32_t flags = 0;
        input.playout.render(*input.unit, flags, at(now), frames, *list);
        float asked = 1;
        input.unit->parameter({AudioVarispeedRate}, asked);
        rate = asked;
        const double begin = std::exchange(now, now + 512), heard = list->buffers[0].samples()[frames - 1];
        return flags & AudioOutputIsSilence ? std::nullopt : std::optional(begin + frames - 1 - heard);
    };
    store(9600, 1);
    int silent = 0;
    while (!lateness()) ++silent;
    EXPECT_NEAR(silent, 4800 / 512, 1);
    for (int i = 0; i < 20000; ++i) { // 200 ppm off, and never a gap
        while (stamped < now + 4800) store(480, 1.0002);
        const auto late = lateness();
        ASSERT_TRUE(late && std::abs(*late) < (i < 500 ? 300 : 96)) << i << ' ' << late.value_or(0);
    }
    stamped += 9600; // as when packets are lost
    silent = 0;
    for (int i = 0; i < 100; ++i) {
        while (stamped < now + 4800) store(480, 1);
        silent += !lateness();
    }
    EXPECT_NEAR(silent, 9600 / 512, 2);
    EXPECT_NEAR(lateness().value_or(INFINITY), 0, 300);
}

TEST(PushedSound, MayHaveAnyFormat) {
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    const QByteArray four = QByteArray::fromHex("0000"
                                                "0010"
                                                "0020"
                                                "0040"); // 0, 1/8, 1/4, 1/2
    const auto integers = [](double rate, int channels) {
        return AudioStreamDescription::interleaved(rate, channels, 16);
    };
    const struct {
        const char* name;
        AudioStreamDescription format;
        QByteArray frame;
        QList<int> map; // none for a source that pushes its own sound
        float left;
    } cases[] = {{"channels 3 and 4", integers(48000, 4), four, {2, 3}, 0.25f},
                 {"a channel that is not there", integers(48000, 4), four, {9, 0}, 0.5f},
                 {"no channel", integers(48000, 4), four, {-1, 0}, 0},
                 {"a card's only one", integers(48000, 1), four.right(2), {1, 0}, 0.5f},
                 {"a card's other rate", integers(96000, 2), four.right(4), {0, 1}, 0.25f},
                 {"mono", integers(48000, 1), four.right(2), {}, 0.5f},
                 {"the first two", integers(48000, 3), four.right(6), {}, 0.125f},
                 {"other rate", integers(96000, 2), four.right(4), {}, 0.25f}};
    for (const auto& [name, format, frame, map, left] : cases) {
        const auto source = make<Source>(name, map.isEmpty() ? AudioInputKind::Pushed : AudioInputKind::Device);
        const auto card = std::make_shared<Card>(name);
        source->device = card;
        show->addSource(source);
        const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(engine->sources().connect(source));
        ASSERT_TRUE(input);
        input->effectsSubgraph()->setDynamicsUnitActive(false);
        input->mapChannels(map);
        const auto ring = engine->ringBufferForMix(0);
        const int64_t begin = endOf(*ring);
        for (int i = 0; i < 16; ++i) {
            const auto buffer = SampleBuffer::audio(format, 512, frame.repeated(512), MediaTime::zero());
            card->push(buffer);
            source->provider->push(buffer);
        }
        float loudest = 0;
        for (const float sample : read(*ring, begin, uint32_t(endOf(*ring) - begin) + 9600))
            loudest = std::max(loudest, sample);
        EXPECT_TRUE(input->audioLevelsAtTapPosition(HYAudioSubgraph::EffectsTap));
        EXPECT_NEAR(loudest, left, left * 0.25) << name; // filters overshoot a little at an edge
        engine->sources().disconnect(source);
    }
}

TEST(PushedSource, IsNotRestartedForWhatNobodyCanRead) {
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    const auto source = show->addSource("A");
    const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(engine->sources().connect(source));
    auto format = AudioStreamDescription::interleaved(48000, 2, 16);
    format.formatId = fourCharCode("aac ");
    for (int i = 0; i < 10; ++i)
        source->provider->push(SampleBuffer::audio(format, 512, QByteArray(2048, 0), MediaTime::zero()));
    EXPECT_FALSE(input->resetRequested());
}

TEST(PushedSource, StartsAnewWithAnotherRate) {
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    const auto source = show->addSource("A");
    const auto before = engine->sources().connect(source);
    const auto push = [&](int rate) {
        source->provider->push(SampleBuffer::audio(AudioStreamDescription::interleaved(rate, 2, 16), 512,
                                                   QByteArray(2048, 0), MediaTime::zero()));
    };
    const auto effects = std::dynamic_pointer_cast<HYAudioInputSubgraph>(before)->effectsSubgraph();
    effects->setDelayTime(0.25);
    push(44100);
    EXPECT_EQ(source->subgraph(), before);
    push(48000);
    push(48000); // asked once
    ASSERT_TRUE(spinUntil([&] { return source->subgraph() && source->subgraph() != before; }));
    engine->subgraphConfigurationQueue().sync([] {}); // the source is told before the effects are there
    const auto after = std::dynamic_pointer_cast<HYAudioInputSubgraph>(source->subgraph());
    EXPECT_EQ(after->effectsSubgraph()->delayTime(), 0.25);
    EXPECT_EQ(engine->matrix().freeBusCount(MixerMatrix::Input), 127u);
}

TEST(PushedSource, AFilmGoesOnWhenTheEngineIsBuiltAnew) {
    constexpr int frames = 8192, pieces = 20;
    const auto show = make<Show>();
    const auto engine = make<HYAudioGraph>(show->context());
    const auto film = make<Source>("Film", AudioInputKind::Movie);
    show->addSource(film);
    const auto push = [&] {
        const auto format = AudioStreamDescription::planarFloat(48000, 2);
        film->provider->push(SampleBuffer::audio(format, frames, QByteArray(frames * 8, 0), MediaTime::zero()));
    };
    // Of all that the film has given.
    const auto heard = [&] {
        const auto input = std::dynamic_pointer_cast<HYMovieSourceAudioSubgraph>(film->subgraph());
        return input->currentPlaybackTimeWithSampleReferenceCount(frames * pieces).seconds();
    };
    engine->sources().connect(film);
    for (int i = 0; i < pieces; ++i) push();
    ASSERT_TRUE(spinUntil([&] { return heard() > 0.1 && std::isfinite(heard()); }, 10000));
    const auto before = film->subgraph();
    const double until = heard();
    engine->rebuildAudiograph();
    ASSERT_NE(film->subgraph(), before);
    EXPECT_GE(heard(), until);
    EXPECT_TRUE(spinUntil([&] { return heard() > until + 0.2 && std::isfinite(heard()); }, 10000));

    // An input that comes without one before it has not heard the beginning, and can't tell the time.
    const auto late = make<HYMovieSourceAudioSubgraph>(*engine, film->provider);
    push();
    EXPECT_EQ(late->currentPlaybackTimeWithSampleReferenceCount(frames), MediaTime::zero());
    EXPECT_EQ(late->currentPlaybackTimeWithSampleReferenceCount(frames * 2), MediaTime::positiveInfinity());
}

TEST(Effects, KeepTheirSettings) {
    const auto engine = make<HYAudioGraph>(make<Show>()->context());
    const auto nodes = engine->audioGraph()->nodes().size();
    const auto effects = make<HYDeviceAudioSourceEffectsSubgraph>(*engine);
    EXPECT_TRUE(effects->delayUnitActive() && effects->dynamicsUnitActive());
    effects->setDelayTime(0.5);
    effects->setDynamicsUnitActive(false);
    effects->setDynamicsUnitParameters({{"dynamicsThreshold", -20.0}, {"dynamicsHeadroom", 3.0}});
    EXPECT_EQ(effects->dynamicsUnitParameters().value("dynamicsAttack").toFloat(), 0);
    const auto other = make<HYDeviceAudioSourceEffectsSubgraph>(*engine);
    other->configureSubgraphWithSettings({{"typeIdentifier", "input"}, {"effectsDelayTime", 1.0}});
    EXPECT_EQ(other->delayTime(), 0);
    other->configureSubgraphWithSettings(effects->subgraphSettingsDictionaryRepresentation());
    EXPECT_EQ(other->subgraphSettingsDictionaryRepresentation(), effects->subgraphSettingsDictionaryRepresentation());
    EXPECT_EQ(AudioUnitParameterView([&] { return effects->dynamicsUnit(); }).findChildren<QSlider*>().size(), 7);
    effects->removeFromMasterGraph();
    other->removeFromMasterGraph();
    EXPECT_EQ(engine->audioGraph()->nodes().size(), nodes);
}
