// What each output is taken through, whatever its kind.
#pragma once

#include "app/core/outputs/HYOutputDestination.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

// Starts and stops an output of an open show in all ways. The settings are those that remote control sends: with `good`
// ones it works, with `bad` ones its start fails; there may be none of these. In the end it has left its show.
inline void takeThroughAllSteps(HYOutputDestination& output, const QVariantMap& good, const QVariantMap& bad) {
    constexpr int alreadyActive = -2;
    std::vector<int> starts, stops; // the codes of all answers
    const auto codes = [&output](const QString& name, std::vector<int>& into) {
        return NotificationCenter::shared().observe(name, [&output, &into](Notification& told) {
            if (told.sender.get() == &output) into.push_back(int(told.userInfo["error"].value<Error>().code()));
        });
    };
    const Token tokens[] = {codes(HYOutputDestinationDidStartNotification, starts),
                            codes(HYOutputDestinationDidStopNotification, stops)};
    const auto eventually = [](const std::function<bool()>& condition) { return spinUntil(condition, 30000); };
    const auto isAnswered = [&](size_t count) { return eventually([&] { return starts.size() == count; }); };
    const auto isOff = [&] { return !output.isActive(); };
    const auto set = [&](const QVariantMap& values) {
        output.settings->updateWithApiRepresentation(values);
        spinUntil([] { return false; }, 20); // its settings are heard of
    };
    set(good);
    ASSERT_TRUE(eventually([&] { return output.isReadyToGoLive(); }));

    // Started twice, and stopped before it has begun or right after.
    output.start();
    output.start();
    output.stop();
    EXPECT_TRUE(isAnswered(2));
    EXPECT_TRUE(std::ranges::count(starts, alreadyActive) == 1);
    EXPECT_TRUE(eventually([&] { return isOff() && stops.size() == 1; }));

    // Started again while it may still end.
    output.start();
    EXPECT_TRUE(isAnswered(3));
    EXPECT_EQ(starts.back(), 0);
    output.stop();
    output.start();
    EXPECT_TRUE(isAnswered(4));
    EXPECT_EQ(starts.back(), 0) << "it stays off";
    output.stop();
    ASSERT_TRUE(eventually(isOff));

    if (!bad.isEmpty()) {
        set(bad);
        output.start();
        EXPECT_TRUE(isAnswered(5));
        EXPECT_NE(starts.back(), 0);
        ASSERT_TRUE(eventually(isOff));
        const auto isTold = [&] { return output.troubles->gravest().weight == Trouble::Weight::Error; };
        EXPECT_TRUE(isTold());
        set(good);
        EXPECT_TRUE(eventually([&] { return !isTold(); })) << output.troubles->gravest().text.toStdString();
    }

    output.start();
    EXPECT_TRUE(eventually([&] { return starts.back() == 0; }));
    output.leaveShow(); // as when the program quits
    EXPECT_TRUE(eventually(isOff));
    starts.clear();
    output.start();
    EXPECT_FALSE(spinUntil([&] { return !starts.empty() || output.isActive(); }, 100));
}

} // namespace vela::testing
