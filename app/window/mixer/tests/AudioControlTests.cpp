#include "app/base/uikit/controls/HYTheme.h"
#include "app/window/mixer/HYAudioControl.h"
#include "platform/object/Property.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Locks.h"
#include "platform/ui/Binding.h"

#include <QTest>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

using testing::spinUntil;

HYAudioMeterValues levels(float left, float right) {
    HYAudioMeterValues values;
    values.filteredPeak.heard = {left, right};
    return values;
}

void drag(QWidget& control, QPoint from, QPoint to) {
    QTest::mousePress(&control, Qt::LeftButton, {}, from);
    QTest::mouseMove(&control, to);
    QTest::mouseRelease(&control, Qt::LeftButton, {}, to);
}

TEST(AudioControl, ShowsOneRecordAtATimeAndLetsItsPeakGoInSilence) {
    const std::unique_ptr<HYAudioControl> meter(HYAudioControl::meter());
    meter->resize(206, 17);
    meter->show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(meter.get()));
    std::thread([&] {
        meter->updateAudioLevels(levels(6, -24));
        meter->updateAudioLevels(levels(-60, -60)); // the first still waits
    }).join();
    ASSERT_TRUE(spinUntil([&] { return meter->leftVolume() > 0; }));
    EXPECT_EQ(meter->leftVolume(), 1);
    EXPECT_NEAR(meter->rightVolume(), 0.4868, 1e-3);
    const QImage picture = meter->grab().toImage();
    EXPECT_EQ(picture.pixelColor(50, 11).rgb(), HYTheme::sharedTheme().audioColor.rgb());
    EXPECT_GT(picture.pixelColor(195, 5).red(), 200);
    EXPECT_LT(picture.pixelColor(195, 11).red(), 100);

    meter->setLevelSource(
        [isFirst = true]() mutable { return std::exchange(isFirst, false) ? levels(-10, -10) : HYAudioMeterValues(); });
    EXPECT_TRUE(spinUntil([&] { return meter->peakVolume(0) > 0.7; }));
    EXPECT_TRUE(spinUntil([&] { return meter->peakVolume(0) == 0; }, 30000));
}

TEST(AudioControl, ForgetsALevelThatWasOnItsWayWhenItsSourceWent) {
    const std::unique_ptr<HYAudioControl> meter(HYAudioControl::meter());
    meter->show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(meter.get()));
    Semaphore asked;
    meter->setLevelSource([&] {
        asked.give();
        return levels(-10, -10);
    });
    for (int i = 0; i < 2; ++i) asked.take(); // what the first call brought waits for this thread
    meter->setLevelSource({});
    EXPECT_FALSE(spinUntil([&] { return meter->leftVolume() > 0; }, 100));
}

TEST(AudioControl, RemembersAnOverloadUntilItIsClicked) {
    HYAudioControl control;
    control.resize(217, 17);
    const auto end = [&] { return control.grab().toImage().pixelColor(205, 12); }; // of the right bar
    control.updateChannelLevel(1, 1);
    EXPECT_FALSE(control.wasOverloaded(1));
    control.updateChannelLevel(1, 1.01);
    control.updateChannelLevel(1, 0);
    EXPECT_TRUE(control.wasOverloaded(1) && !control.wasOverloaded(0));
    EXPECT_GT(end().red(), 150);
    QTest::mouseClick(&control, Qt::LeftButton, {}, {50, 8});
    EXPECT_FALSE(control.wasOverloaded(1));
    EXPECT_LT(end().red(), 100);
}

TEST(AudioControl, TellsTheVolumeInDecibels) {
    HYAudioControl control;
    control.setMaxValue(2);
    const std::pair<double, const char*> cases[] = {{0, "-∞ dB"}, {0.5, "-6.0 dB"}, {1, "0.0 dB"}, {2, "6.0 dB"}};
    for (const auto& [value, text] : cases) {
        control.setValue(value);
        EXPECT_EQ(control.volumeText(), text);
        EXPECT_EQ(control.accessibleDescription(), text);
    }
    control.setVolumeAtValue(quadraticToLinearSlope);
    control.setValue(0.75);
    EXPECT_EQ(control.volumeText(), "-6.0 dB");
}

TEST(AudioControl, FollowsTheHandOfItsUser) {
    struct Mix : Object {
        Property<double> volume{this, "volume", 0.5};
    };
    const struct {
        HYAudioControl::Style style;
        bool hasKnob;
        QPoint from, to;
        double volume;
    } cases[] = {{HYAudioControl::Circular, true, {10, 10}, {30, 0}, 0.65},
                 {HYAudioControl::Circular, true, {10, 10}, {10, 300}, 0},
                 {HYAudioControl::Linear, true, {113, 8}, {113, 8}, 0.5}, // beside the knob's middle
                 {HYAudioControl::Linear, true, {113, 8}, {163, 8}, 0.75},
                 {HYAudioControl::Linear, true, {20, 8}, {900, 8}, 1},
                 {HYAudioControl::Linear, false, {20, 8}, {30, 8}, 0.5}};
    for (const auto& [style, hasKnob, from, to, volume] : cases) {
        const auto mix = make<Mix>();
        HYAudioControl control(style);
        control.resize(style == HYAudioControl::Linear ? QSize(217, 17) : QSize(28, 28));
        control.setKnobEnabled(hasKnob);
        bindControl(&control, "value", mix, "volume");
        drag(control, from, to);
        EXPECT_NEAR(mix->volume(), volume, 1e-9) << to.x();
    }
}

} // namespace
} // namespace vela
