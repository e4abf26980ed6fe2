#include "platform/frames/MediaTime.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

using namespace vela;

namespace {

constexpr int64_t largest = std::numeric_limits<int64_t>::max(), smallest = std::numeric_limits<int64_t>::min();
constexpr int32_t largestScale = std::numeric_limits<int32_t>::max();
const MediaTime plus = MediaTime::positiveInfinity(), minus = MediaTime::negativeInfinity(),
                never = MediaTime::indefinite(), none;

struct Sum {
    const char* name;
    MediaTime a, b, sum;
    int32_t scale; // 0: not compared
};

bool isRounded(const MediaTime& time) {
    return time.flags & MediaTime::Rounded;
}

} // namespace

TEST(MediaTime, Adds) {
    const Sum cases[] = {
        {"one scale", {1001, 30000}, {1001, 30000}, {2002, 30000}, 30000},
        {"least common scale", {1, 25}, {1, 30}, {11, 150}, 150},
        {"sound and film", {512, 48000}, {1001, 30000}, {10568, 240000}, 240000},
        {"a scale that is too large keeps the finer one",
         {1, 1'000'000'000},
         {1, 90000},
         {11112, 1'000'000'000},
         1'000'000'000},
        {"the two largest scales",
         {largestScale, largestScale},
         {largestScale - 1, largestScale - 1},
         {2, 1},
         largestScale},
        {"a value that is too large takes a coarser scale", {largest, 600}, {largest, 600}, {largest, 300}, 300},
        {"beyond any scale", {largest, 1}, {1, 1}, plus, 0},
        {"below any scale", {smallest, 1}, {-1, 1}, minus, 0},
        {"the smallest value", {smallest, 1}, {largest, 1}, {-1, 1}, 1},
        {"infinite", plus, {5, 1}, plus, 0},
        {"infinities that cancel", plus, minus, none, 0},
        {"indefinite over infinite", plus, never, never, 0},
        {"invalid over all", none, never, none, 0},
        {"a scale of 0 is no time", {5, 0}, {1, 1}, none, 0},
        {"a negative scale is no time", {5, -600}, {1, 1}, none, 0},
    };
    for (auto& [name, a, b, sum, scale] : cases) {
        EXPECT_EQ(a + b, sum) << name << ": " << (a + b).description().toStdString();
        EXPECT_EQ(b + a, sum) << name;
        if (scale) {
            EXPECT_EQ((a + b).timescale, scale) << name;
        }
    }
}

TEST(MediaTime, SubtractsAndNegates) {
    EXPECT_EQ(MediaTime(0, 1) - MediaTime(smallest, 2), -MediaTime(smallest, 2));
    EXPECT_EQ(-MediaTime(smallest, 2), MediaTime(int64_t(1) << 62, 1));
    EXPECT_EQ(-MediaTime(smallest, 1), plus);
    EXPECT_EQ(MediaTime(1, 30) - MediaTime(1, 25), MediaTime(-1, 150));
    EXPECT_EQ(plus - plus, none);
    EXPECT_EQ(MediaTime(1, 1) - plus, minus);
    MediaTime later(5, 1), earlier(2, 1);
    later.epoch = earlier.epoch = 3;
    EXPECT_EQ(later - earlier, MediaTime(3, 1)); // a distance, of no epoch
    earlier.epoch = 2;
    EXPECT_EQ(later - earlier, none);
    EXPECT_GT(later, earlier + MediaTime(100, 1));
}

TEST(MediaTime, Scales) {
    using enum TimeRounding;
    struct {
        MediaTime time;
        int32_t scale;
        TimeRounding rounding;
        int64_t value;
        bool rounded;
    } cases[] = {
        {{1001, 30000}, 600, HalfAwayFromZero, 20, true},
        {{1, 2}, 1, HalfAwayFromZero, 1, true},
        {{-1, 2}, 1, HalfAwayFromZero, -1, true},
        {{-1, 2}, 1, TowardZero, 0, true},
        {{1, 3}, 1, AwayFromZero, 1, true},
        {{-1, 3}, 1, AwayFromZero, -1, true},
        {{-1, 3}, 1, TowardNegativeInfinity, -1, true},
        {{1, 3}, 1, TowardNegativeInfinity, 0, true},
        {{1, 3}, 1, TowardPositiveInfinity, 1, true},
        {{-1, 3}, 1, TowardPositiveInfinity, 0, true},
        {{largest, largestScale}, largestScale, TowardZero, largest, false},
        {{largest, 600}, 1200, TowardZero, 0, false}, // infinite, see below
        {{3, 1}, 600, HalfAwayFromZero, 1800, false},
    };
    for (auto& [time, scale, rounding, value, rounded] : cases) {
        MediaTime scaled = time.scaledTo(scale, rounding);
        if (!scaled.isNumeric()) {
            EXPECT_EQ(scaled, plus);
            continue;
        }
        EXPECT_EQ(scaled.value, value) << time.description().toStdString();
        EXPECT_EQ(scaled.timescale, scale);
        EXPECT_EQ(isRounded(scaled), rounded) << time.description().toStdString();
    }
    EXPECT_EQ(MediaTime(largest, 600).scaledTo(1200), plus);
    EXPECT_EQ(MediaTime(1, 600).scaledTo(0), none);
    EXPECT_EQ(plus.scaledTo(30), plus);
}

TEST(MediaTime, Multiplies) {
    EXPECT_EQ(MediaTime(1001, 30000) * 1800, MediaTime(1801800, 30000));
    EXPECT_EQ(MediaTime(largest, 4) * 2, MediaTime(largest, 2));
    EXPECT_EQ(MediaTime(largest, 1) * -2, minus);
    EXPECT_EQ(plus * -1, minus);
    EXPECT_EQ(plus * 0, none);
    EXPECT_EQ(MediaTime(1, 25) * 0.5, MediaTime(1, 50)); // the scale is refined, not the half lost
    EXPECT_EQ(MediaTime(10, 1) * 0.5, MediaTime(5, 1));
    EXPECT_EQ(MediaTime(largest, 1) * 1e300, plus);
    EXPECT_EQ(MediaTime(1, 1) * std::nan(""), none);
}

TEST(MediaTime, ConvertsSeconds) {
    struct {
        double seconds;
        int32_t scale;
        MediaTime time;
    } cases[] = {
        {1.5, 600, {900, 600}},          {-1 / 600.0 * 0.4, 600, {0, 600}}, {1e300, 600, plus},    {-1e300, 1, minus},
        {1e17, 600, {int64_t(1e17), 1}}, {std::nan(""), 600, none},         {INFINITY, 600, plus}, {1, 0, none},
    };
    for (auto& [seconds, scale, time] : cases) EXPECT_EQ(MediaTime::fromSeconds(seconds, scale), time) << seconds;
    EXPECT_TRUE(std::isnan(none.seconds()));
    EXPECT_TRUE(std::isnan(never.seconds()));
    EXPECT_EQ(minus.seconds(), -INFINITY);
    // An hour of film frames stays exact.
    MediaTime sum = MediaTime::zero();
    for (int i = 0; i < 107892; ++i) sum = sum + MediaTime(1001, 30000);
    EXPECT_EQ(sum, MediaTime(107892 * int64_t(1001), 30000));
    EXPECT_FALSE(isRounded(sum));
}

TEST(MediaTime, Orders) {
    const MediaTime ascending[] = {
        minus, {smallest, 1}, {-1, largestScale}, {0, 1}, {1, 3}, {33334, 100000}, {largest, 1}, plus, never, none};
    for (size_t i = 0; i < std::size(ascending); ++i) {
        for (size_t k = 0; k < std::size(ascending); ++k)
            EXPECT_EQ(ascending[i] <=> ascending[k], i <=> k) << i << " " << k;
    }
    EXPECT_EQ(MediaTime(1, 2), MediaTime(300, 600));
}

TEST(MediaTime, IsStored) {
    MediaTime time(1001, 30000);
    time.epoch = 7;
    for (auto& kept : {time, plus, minus, never, none}) EXPECT_EQ(MediaTime::fromDictionary(kept.toDictionary()), kept);
    EXPECT_EQ(MediaTime::fromDictionary({{"value", 5}, {"timescale", 0}, {"flags", 1}}), none);
    EXPECT_EQ(MediaTime::fromDictionary({{"value", "5"}, {"timescale", "1"}, {"flags", "1"}}), none);
    EXPECT_EQ(MediaTime::fromDictionary({{"value", 5}, {"timescale", qlonglong(1) << 32 | 1}, {"flags", 1}}), none);
}

TEST(TimeRange, EndsBeforeItsEnd) {
    const TimeRange a{{0, 1}, {10, 1}}, b{{5, 1}, plus};
    EXPECT_TRUE(b.contains({1000000, 1}));
    EXPECT_FALSE(a.contains({10, 1}));
}
