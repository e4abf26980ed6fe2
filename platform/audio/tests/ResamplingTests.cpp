#include "platform/testing/Signals.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

std::shared_ptr<AudioUnit> varispeed(double from, double to, AudioRenderCallback callback) {
    auto unit = AudioUnit::create(AudioUnitKind::Varispeed);
    unit->setFormat(AudioScope::Output, 0, AudioStreamDescription::planarFloat(to, 2));
    unit->setFormat(AudioScope::Input, 0, AudioStreamDescription::planarFloat(from, 2));
    unit->setInputCallback(0, std::move(callback));
    unit->initialize();
    return unit;
}

} // namespace

TEST(Varispeed, KeepsTonesAndAddsNothing) {
    struct {
        double from, to, frequency, speed;
    } cases[] = {{44100, 48000, 1000, 1},  {44100, 48000, 15000, 1},       {44100, 48000, 19500, 1},
                 {48000, 44100, 1000, 1},  {48000, 44100, 18000, 1},       {96000, 48000, 1000, 1},
                 {32000, 48000, 10000, 1}, {48000, 48000, 1000, 1.0001},   {48000, 48000, 15000, 0.9999},
                 {11025, 48000, 4000, 1},  {44100, 48000, 1000, 1.000037}, {192000, 44100, 10000, 1},
                 {96000, 48000, 19500, 1}, {48000, 48000, 19500, 1.00005}, {48000, 48000, 7000, 1.0009}};
    for (auto [from, to, frequency, speed] : cases) {
        const auto unit = varispeed(from, to, tone(frequency, from));
        unit->setParameter({AudioVarispeedRate}, float(speed));
        const auto levels = spectrum(listen(*unit, 40));
        const double out = frequency * double(float(speed));
        const auto line = size_t(std::lround(out / (to / 2) * double(levels.size())));
        const auto about = [&](size_t i) { return std::max({levels[i - 1], levels[i], levels[i + 1]}); };
        EXPECT_NEAR(about(line), decibels(0.5), 1.0) << from << " to " << to << ", " << frequency << " Hz";
        EXPECT_LT(strongestBeside(levels, out, to), decibels(0.5) - 90)
            << from << " to " << to << ", " << frequency << " Hz";
    }
}

TEST(Varispeed, RemovesWhatTheNewRateCannotHold) {
    const auto unit = varispeed(96000, 48000, tone(30000, 96000));
    EXPECT_LT(decibels(peakOf(listen(*unit, 20), 512)), -95);
}

// Beginning with whole buffers, the input is asked for exactly what is played, and comes out as it is.
TEST(Varispeed, IsNotThereWhileRatesAreEqual) {
    std::vector<uint32_t> asked;
    const auto unit =
        varispeed(48000, 48000, [&, source = numbers()](auto& flags, auto& time, auto bus, auto frames, auto& list) {
            asked.push_back(frames);
            return source(flags, time, bus, frames, list);
        });
    const auto heard = listen(*unit, 4, 512, 1000);
    ASSERT_EQ(asked, std::vector<uint32_t>(4, 512));
    for (size_t i = 0; i < heard.size(); ++i) ASSERT_EQ(heard[i], numbered(1000 + double(i))) << i;
}

// A source that was led back into step passes as it is again.
TEST(Varispeed, IsNotThereAnyMoreAfterACorrection) {
    const auto unit = varispeed(48000, 48000, numbers());
    double time = 0;
    for (const float speed : {1.0002f, 0.9999f}) {
        unit->setParameter({AudioVarispeedRate}, speed);
        listen(*unit, 10, 512, time);
        unit->setParameter({AudioVarispeedRate}, 1);
        const auto heard = listen(*unit, 6, 512, time + 10 * 512);
        for (size_t i = 1024; i < heard.size(); ++i)
            ASSERT_EQ(heard[i], numbered(heard[i - 1] * 8192)) << speed << ", " << i; // frame n holds n + 1
        time += 16 * 512;
    }
}

TEST(Varispeed, EndsWithItsSoundAndRestsInSilence) {
    for (const auto& [from, speed] : {std::pair(48000, 1.0001f), {44100, 1.0f}, {48000, 1.0f}}) {
        int sounding = 3;
        const auto unit = varispeed(from, 48000, [&](auto& flags, auto& time, auto bus, auto frames, auto& list) {
            if (sounding-- > 0) return tone(1000, 48000)(flags, time, bus, frames, list);
            AudioBufferListMakeBuffersSilent(list);
            flags |= AudioOutputIsSilence;
            return AudioStatus(AudioOk);
        });
        unit->setParameter({AudioVarispeedRate}, speed);
        const auto buffers = makeAudioBufferList(2, 512);
        int silent = 0;
        for (int i = 0; i < 6; ++i) {
            uint32_t flags = 0;
            unit->render(flags, at(512 * i), 0, 512, *buffers);
            const float* samples = (*buffers)[1].samples();
            const bool isSilent = std::all_of(samples, samples + 512, [](float sample) { return sample == 0; });
            EXPECT_EQ(bool(flags & AudioOutputIsSilence), isSilent) << from << ", " << i;
            silent += isSilent;
        }
        EXPECT_GE(silent, 2) << from;
        EXPECT_LE(silent, 3) << from;
    }
}

TEST(Varispeed, ChangesSpeedWithoutAClick) {
    const auto unit = varispeed(48000, 48000, tone(1000, 48000));
    std::vector<float> heard;
    double time = 0;
    for (const float speed : {1.0f, 1.0002f, 1.0f, 0.9995f, 1.0f}) {
        unit->setParameter({AudioVarispeedRate}, speed);
        const auto more = listen(*unit, 4, 512, time);
        heard.insert(heard.end(), more.begin(), more.end());
        time += 2048;
    }
    // A tone of 1000 Hz bends no more than this between neighbours.
    const double most = 0.5 * std::pow(2 * std::numbers::pi * 1000 / 48000, 2) * 1.01;
    for (size_t i = 1; i + 1 < heard.size(); ++i)
        ASSERT_LT(std::abs(heard[i - 1] - 2 * heard[i] + heard[i + 1]), most) << i;
}

// Whoever feeds it tells from the time stamps whether time was skipped: they must follow each other at the input's
// rate.
TEST(Varispeed, CountsTheFramesOfItsInput) {
    double expected = NAN, skipped = 0, frames = 0;
    const auto unit = varispeed(44100, 48000, [&](auto&, const AudioTimeStamp& time, auto, uint32_t count, auto&) {
        if (!std::isnan(expected)) skipped += time.sampleTime - expected;
        expected = time.sampleTime + count;
        frames += count;
        return AudioOk;
    });
    listen(*unit, 100);
    EXPECT_NEAR(skipped, 0, 1e-6);
    EXPECT_NEAR(frames, 51200 * 44100.0 / 48000, 50);
    listen(*unit, 1, 512, 51200 + 4800);
    EXPECT_NEAR(skipped, 4410, 1e-6);
}
