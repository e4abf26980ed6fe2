#include "app/base/uikit/controls/HYTheme.h"

#include <QWidget>
#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(HYTheme, GivesTheColourOfEachState) {
    const HYTheme& theme = HYTheme::sharedTheme();
    struct {
        const char* what;
        QColor color, expected;
    } cases[] = {
        {"off", theme.colorForLiveState(5), theme.liveStateOffColor},
        {"selected wins", theme.foregroundColorForState(true, true, true), Qt::white},
        {"disabled before highlighted", theme.foregroundColorForState(true, false, true),
         HYDisabledColor(theme.foregroundColor)},
        {"solo stays red when disabled", theme.soloButtonBackgroundColorForState(1, false, false, false),
         theme.liveStateLiveColor},
        {"mute does not", theme.muteButtonBackgroundColorForState(1, false, false, false),
         HYDisabledColor(theme.backgroundColor)},
        {"mixed switch", theme.colorForSwitchState(-1), theme.controlSwitchOffColor},
    };
    for (auto& [what, color, expected] : cases) EXPECT_EQ(color, expected) << what;
    EXPECT_NEAR(HYHighlightedColor(QColor::fromRgbF(0.9f, 0.9f, 0.9f)).valueF(), 0.775, 0.001);
    EXPECT_NEAR(HYDisabledColor(QColor::fromRgbF(0.2f, 0.2f, 0.2f)).valueF(), 0.45, 0.001);
    EXPECT_NEAR(HYHighlightedColor(QColor::fromRgbF(0.875f, 0.875f, 0.875f)).valueF(), 0.75, 0.001);
    EXPECT_NEAR(HYDisabledColor(QColor::fromRgbF(0.25f, 0.25f, 0.25f)).valueF(), 0.5, 0.001);
    EXPECT_NEAR(theme.audioLevelGradient[0].first, 0.48675, 0.00001);
    EXPECT_NEAR(theme.audioLevelGradient[2].first, 0.87169, 0.00001);
}

TEST(HYTheme, IsFoundUpwards) {
    QWidget window;
    auto* view = new QWidget(&window);
    auto* inner = new QWidget(view);
    HYTheme own;
    EXPECT_EQ(themeOf(inner), nullptr);
    EXPECT_EQ(&themeFor(inner), &HYTheme::sharedTheme());
    setTheme(&window, &HYTheme::sharedTheme());
    setTheme(view, &own);
    EXPECT_EQ(themeOf(inner), &own);
    setTheme(view, nullptr);
    EXPECT_EQ(themeOf(inner), &HYTheme::sharedTheme());
}

} // namespace
} // namespace vela
