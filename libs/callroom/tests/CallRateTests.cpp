#include "libs/callroom/CallRate.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace vela {
namespace {

// The modem loses nothing, and keeps what it can't carry yet.
TEST(CallRate, LeavesTheStreamBesideItsPartOfTheLine) {
    constexpr double trip = 0.05; // s, while nothing waits
    constexpr int settling = 20, end = 300;
    const struct {
        double line, stream, least, most; // bit/s; the last two for the call, on average
    } cases[] = {{2'200'000, 1'600'000, 400'000, 620'000}, {50'000'000, 6'000'000, 2'500'000, 2'500'000}};
    for (const auto& [line, stream, least, most] : cases) {
        CallRate rate;
        double waiting = 0, longest = 0, sum = 0;
        for (int second = 0; second < end; ++second) {
            waiting = std::max(0.0, waiting + stream + rate.now() - line);
            rate.follow(0, trip + waiting / line);
            if (second < settling) continue;
            longest = std::max(longest, waiting / line);
            sum += rate.now();
        }
        EXPECT_LT(longest, 0.5) << line;
        EXPECT_GE(sum / (end - settling), least) << line;
        EXPECT_LE(sum / (end - settling), most) << line;
    }
}

TEST(CallRate, OnlyASecondLateReportCountsAndOnlyOnce) {
    CallRate rate;
    const auto hear = [&rate](double trip) {
        for (int second = 0; second < 5; ++second) rate.follow(0, trip); // until the next one comes
        return rate.now();
    };
    hear(0.02);
    EXPECT_EQ(hear(0.021), CallRate::highest);
    EXPECT_EQ(hear(0.5), CallRate::highest);
    EXPECT_EQ(hear(0.6), CallRate::highest / 2);
}

TEST(CallRate, ALongerWayIsNoFullLine) {
    CallRate rate;
    for (const double trip : {0.03, 0.4}) // s
        for (int second = 0; second < 120; ++second) rate.follow(0, trip + 0.001 * (second % 2));
    EXPECT_EQ(rate.now(), CallRate::highest);
}

} // namespace
} // namespace vela
