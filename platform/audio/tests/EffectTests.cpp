#include "platform/testing/Signals.h"

#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

std::shared_ptr<AudioUnit> effect(AudioUnitKind kind, std::vector<float> parameters, AudioRenderCallback callback) {
    auto unit = AudioUnit::create(kind);
    for (uint32_t i = 0; i < parameters.size(); ++i) unit->setParameter({i}, parameters[i]);
    unit->setInputCallback(0, std::move(callback));
    unit->initialize();
    return unit;
}

AudioRenderCallback toneAt(double level) {
    return tone(1000, 48000, float(std::pow(10, level / 20)));
}

// Of a signal whose level changes once, in dB: how much louder or quieter the unit makes it `after` seconds later.
double gainAfterStep(const std::vector<float>& heard, double before, double after, double levelNow) {
    const auto middle = size_t((before + after) * 48000);
    return decibels(peakOf(heard, middle - 24, middle + 24)) - levelNow;
}

} // namespace

TEST(Dynamics, ChangesLevelsByTheCurve) {
    // threshold, head room, expansion ratio, expansion threshold, attack, release, gain
    struct {
        const char* what;
        std::vector<float> parameters;
        double in, out;
    } cases[] = {
        {"between the thresholds", {-10, 10, 5, -70, 0.005f, 0.05f, 0}, -20, -20},
        {"compressed", {-10, 10, 5, -70, 0.005f, 0.05f, 0}, 0, -10 + 10 * (1 - std::exp(-1.0))},
        {"limited", {-20, 0.1f, 1, -120, 0.005f, 0.05f, 0}, 0, -19.9},
        {"expanded", {-10, 10, 2, -40, 0.005f, 0.05f, 0}, -50, -60},
        {"gain", {-10, 10, 5, -70, 0.005f, 0.05f, 6}, -20, -14},
    };
    for (auto& [what, parameters, in, out] : cases) {
        const auto unit = effect(AudioUnitKind::Dynamics, parameters, toneAt(in));
        EXPECT_NEAR(decibels(peakOf(listen(*unit, 100), 46000)), out, 0.1) << what;
    }
}

TEST(Dynamics, TakesItsTimes) {
    const double quiet = -30, loud = 0, full = -10 + 10 * (1 - std::exp(-1.0)); // 0 dB becomes -3.7 dB
    for (const auto& [attack, release] : {std::pair{0.02, 0.2}, {0.1, 0.05}}) {
        const auto unit = effect(AudioUnitKind::Dynamics, {-10, 10, 1, -120, float(attack), float(release), 0},
                                 [=](auto& flags, auto& time, auto bus, auto frames, auto& list) {
                                     const bool isLoud = time.sampleTime >= 48000 && time.sampleTime < 96000;
                                     return toneAt(isLoud ? loud : quiet)(flags, time, bus, frames, list);
                                 });
        const auto heard = listen(*unit, 3 * 48000 / 480, 480);
        EXPECT_NEAR(gainAfterStep(heard, 1, attack, loud), 0.632 * full, 0.25) << attack;
        EXPECT_NEAR(gainAfterStep(heard, 1, 0.9, loud), full, 0.05) << attack;
        EXPECT_NEAR(gainAfterStep(heard, 2, release + 0.01, quiet), 0.368 * full, 0.25) << release;
        EXPECT_NEAR(gainAfterStep(heard, 2, 0.95, quiet), 0, 0.05) << release;
    }
}

TEST(Dynamics, LeavesSamplesAsTheyAre) {
    for (const bool bypass : {false, true}) {
        // Nothing to do, also right after silence; or everything, but bypassed.
        const float threshold = bypass ? -40 : 20;
        const auto unit = effect(AudioUnitKind::Dynamics, {threshold, 40, 10, -90, 0.005f, 0.05f, 0},
                                 [source = numbers()](auto& flags, auto& time, auto bus, auto frames, auto& list) {
                                     if (time.sampleTime >= 4096) return source(flags, time, bus, frames, list);
                                     AudioBufferListMakeBuffersSilent(list);
                                     return AudioStatus(AudioOk);
                                 });
        unit->setBypass(bypass);
        const auto heard = listen(*unit, 16);
        for (size_t i = 4096; i < heard.size(); ++i) ASSERT_EQ(heard[i], numbered(double(i))) << bypass << ' ' << i;
    }
}

TEST(AudioUnit, SavesAndRestoresItsState) {
    const auto unit = effect(AudioUnitKind::Dynamics, {-12, 7, 3, -55, 0.01f, 0.3f, 2}, {});
    const QVariantMap state = unit->state("mix3");
    EXPECT_EQ(state.value("name"), "mix3");
    const auto other = AudioUnit::create(AudioUnitKind::Dynamics);
    std::atomic<int> told{0};
    std::atomic<float> threshold{0};
    const Token token = other->observeParameter({AudioDynamicsThreshold}, Queue("test"), [&](float value) {
        threshold = value;
        ++told;
    });
    auto unknown = state;
    unknown["data"] = QByteArray("from elsewhere");
    EXPECT_EQ(other->restoreState(unknown), AudioOk);
    EXPECT_EQ(other->state("mix3"), state);
    EXPECT_TRUE(spinUntil([&] { return told > 0; }));
    EXPECT_EQ(threshold, -12);
    EXPECT_EQ(AudioUnit::create(AudioUnitKind::Delay)->restoreState(state), AudioBadArgument);
    EXPECT_EQ(other->restoreState({{"data", QByteArray("from elsewhere")}}), AudioOk);
    EXPECT_EQ(other->state("mix3"), state);
}

TEST(Delay, GivesItsInputLater) {
    for (const float time : {0.0f, 0.01f, 1.5f}) {
        const auto unit = effect(AudioUnitKind::Delay, {100, time, 0, 24000}, numbers());
        const auto heard = listen(*unit, 200);
        const auto late = size_t(std::lround(time * 48000));
        for (size_t i = 0; i < heard.size(); ++i)
            ASSERT_EQ(heard[i], i < late ? 0 : numbered(double(i - late))) << time << ' ' << i;
    }
}

TEST(Delay, ChangesWithoutAClick) {
    const auto unit = effect(AudioUnitKind::Delay, {100, 0, 0, 24000}, tone(100, 48000));
    auto heard = listen(*unit, 20);
    for (const float time : {0.0033f, 0.5f, 0.0f}) {
        unit->setParameter({AudioDelayTime}, time);
        const auto more = listen(*unit, 60, 512, double(heard.size()));
        heard.insert(heard.end(), more.begin(), more.end());
    }
    for (size_t i = 1; i < heard.size(); ++i) ASSERT_LT(std::abs(heard[i] - heard[i - 1]), 0.012f) << i;
}

TEST(Effects, AreSwitchedWithoutAClick) {
    struct {
        AudioUnitKind kind;
        std::vector<float> parameters;
    } cases[] = {{AudioUnitKind::Dynamics, {-30, 5, 1, -120, 0.005f, 0.05f, 0}},
                 {AudioUnitKind::Dynamics, {20, 40, 1, -120, 0.005f, 0.05f, 6}},
                 {AudioUnitKind::Delay, {100, 0.0033f, 0, 24000}}};
    for (const auto& [kind, parameters] : cases) {
        const auto unit = effect(kind, parameters, tone(100, 48000, 0.25f));
        auto heard = listen(*unit, 20);
        for (int i = 0; i < 12; ++i) {
            unit->setBypass(i % 2 == 0);
            const auto more = listen(*unit, 20, 512, double(heard.size()));
            heard.insert(heard.end(), more.begin(), more.end());
        }
        float largest = 0;
        for (size_t i = 1; i < heard.size(); ++i) largest = std::max(largest, std::abs(heard[i] - heard[i - 1]));
        EXPECT_LT(largest, 0.015f) << fourCharText(uint32_t(kind)).toStdString() << ' ' << parameters.back();
    }
}

TEST(StereoMixer, RampsToTheSample) {
    const auto unit = AudioUnit::create(AudioUnitKind::StereoMixer);
    const AudioParameter volume{AudioMixerVolume, AudioScope::Input, 1};
    for (uint32_t bus : {0, 1})
        unit->setInputCallback(bus, [bus](auto&, auto&, auto, uint32_t frames, auto& list) {
            for (const auto& buffer : list) std::fill_n(buffer.samples(), frames, bus ? 0.5f : 0.25f);
            return AudioOk;
        });
    unit->setParameter({AudioMixerVolume, AudioScope::Input, 0}, 0);
    unit->initialize();
    EXPECT_TRUE(unit->parameterInfo(volume)->canRamp);

    // As a fade does it: a slice for each render, handed over just before.
    std::atomic<float> reported{-1};
    const Token listener = unit->observeParameter(volume, Queue("test"), [&](float value) { reported = value; });
    float present = 1;
    AudioStatus scheduled = AudioOk;
    const Token fade =
        unit->addRenderNotification([&](uint32_t flags, const AudioTimeStamp& time, auto, uint32_t frames, auto&) {
            if (!(flags & AudioPreRender) || time.sampleTime < 100 || present == 0) return;
            const float next = std::max(0.0f, present - 0.25f);
            scheduled = unit->schedule({volume, AudioParameterEvent::Ramped, 0, frames, present, next});
            present = next;
        });
    const auto heard = listen(*unit, 7, 100);
    EXPECT_EQ(scheduled, AudioOk);
    for (size_t i = 0; i < heard.size(); ++i) {
        const float expected = i < 100 ? 1 : i < 500 ? 1 - float(i - 100) / 400 : 0;
        ASSERT_NEAR(heard[i], 0.5f * expected, 1e-6) << i;
    }
    EXPECT_TRUE(spinUntil([&] { return reported == 0; }));
    EXPECT_EQ(unit->schedule({{AudioMixerVolume, AudioScope::Output, 0}, AudioParameterEvent::Ramped, 0, 10, 0, 1}),
              AudioBadArgument);
}
