#include "app/core/audio/core/HYAudioGuardedHashTable.h"
#include "app/core/audio/core/HYAudioLevelsNonRealtimeHelper.h"
#include "app/core/audio/core/HYAudioLevelsQueue.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

using namespace vela;

namespace {

OwnedAudioBufferList constant(float value, uint32_t frames) {
    auto list = makeAudioBufferList(2, frames);
    for (auto& buffer : *list) std::fill_n(buffer.samples(), frames, value);
    return list;
}

} // namespace

TEST(AudioLevels, MeasureAndConvert) {
    struct {
        float value, decibels;
    } cases[] = {{0, -240}, {1, 0}, {-0.5f, -6.0206f}, {0.1f, -20}};
    for (const auto [value, decibels] : cases) {
        HYAudioLevels levels(2);
        ASSERT_EQ(HYAudioLevels_CalculateSignalMetrics(*constant(value, 512), 512, levels), AudioOk);
        EXPECT_NEAR(levels.averagePower[1], value * value, 1e-6);
        HYAudioLevels_MagToDB(levels);
        HYAudioLevels_MagToDB(levels); // changes nothing more
        EXPECT_NEAR(levels.peak[0], decibels, 1e-3);
        EXPECT_NEAR(levels.rms[1], decibels, 1e-3);
    }
    HYAudioLevels mono(1);
    EXPECT_EQ(HYAudioLevels_CalculateSignalMetrics(*constant(1, 8), 8, mono), AudioBadArgument);
}

TEST(AudioLevels, BallisticsRiseAtOnceAndFallSlowly) {
    HYAudioLevelsBallisticsFilter filter(1, HYAudioLevels::Decibels, 200, 0.2);
    const auto show = [&](float level, double seconds) {
        HYAudioLevels levels(1, HYAudioLevels::Decibels, level);
        EXPECT_EQ(filter.filter(levels, uint64_t(seconds * 1e9)), AudioOk);
        return levels.filteredPeak[0];
    };
    EXPECT_EQ(show(0, 1), -240); // only sets the clock
    EXPECT_EQ(show(0, 1.0051), 0);
    EXPECT_NEAR(show(-240, 2.0051), -48, 0.01);
    EXPECT_NEAR(show(-240, 2.5051), -72, 0.01);
}

TEST(AudioLevels, AveragesStartLowAndForgetLoudSounds) {
    HYAudioMovingAverage average(4);
    for (const float expected : {0.25f, 0.5f, 0.75f, 1.0f}) EXPECT_EQ(average.with(1), expected);
    average.with(1e9f);
    for (int i = 0; i < 8; ++i) average.with(0);
    EXPECT_EQ(average.with(0), 0);
}

// A reader never sees half a record, however fast the writer is.
TEST(AudioLevels, QueueHandsOverWholeRecords) {
    HYAudioLevelsQueue queue(3);
    EXPECT_FALSE(queue.audioLevelsWithIndex(0));
    ASSERT_EQ(queue.acquireWriteLevels().size(), 3u);
    EXPECT_TRUE(queue.acquireWriteLevels().empty());
    EXPECT_TRUE(queue.releaseWriteLevels());
    EXPECT_FALSE(queue.releaseWriteLevels());
    std::atomic<bool> ends{false};
    std::thread writer([&] {
        for (float i = 0; !ends; ++i) {
            for (auto& levels : queue.acquireWriteLevels()) HYAudioLevelsClearWithValue(levels, i);
            queue.releaseWriteLevels();
        }
    });
    float last = 0;
    for (int i = 0; i < 100000; ++i) {
        const auto levels = queue.audioLevelsWithIndex(2);
        ASSERT_TRUE(levels);
        ASSERT_EQ(levels->peak[0], levels->rms[1]);
        ASSERT_GE(levels->peak[0], last);
        last = levels->peak[0];
    }
    ends = true;
    writer.join();
    EXPECT_FALSE(queue.audioLevelsWithIndex(3));
}

TEST(GuardedHashTable, PassesKeysBackAndForth) {
    HYAudioGuardedHashTable table(130, 2);
    int fade = 0, source = 0;
    EXPECT_FALSE(table.insertValue(&fade, 130, 0));
    EXPECT_TRUE(table.insertValue(&fade, 65, 0));
    EXPECT_TRUE(table.insertValue(&source, 65, 1));
    EXPECT_EQ(table.valueForKey(65, 0), nullptr);
    table.guard(65);
    EXPECT_EQ(table.valueForKey(65, 1), &source);
    EXPECT_FALSE(table.insertValue(nullptr, 65, 0));
    table.requestCleanup(65);
    table.unguardValuesForKey(65);
    EXPECT_FALSE(table.isGuarded(65));
    EXPECT_TRUE(table.wasCleanupRequested(65));
    EXPECT_FALSE(table.wasCleanupRequested(64));
}

TEST(NonRealtimeLevels, FollowWhatIsHeard) {
    const auto format = AudioStreamDescription::planarFloat(48000, 2);
    HYAudioLevelsNonRealtimeHelper helper(format, 4800);
    AudioTimeStamp time;
    time.flags = AudioTimeStamp::SampleTimeValid;
    helper.addBufferList(*constant(0.001f, 4800), time);
    time.sampleTime = 4800;
    helper.addBufferList(*constant(1, 4800), time);
    const auto at = [&](double sample, float factor = 1) {
        time.sampleTime = sample;
        const auto levels = helper.levelsForTime(time, factor);
        return levels ? levels->at(1) : 1000;
    };
    EXPECT_NEAR(at(4000), -60, 0.1);
    EXPECT_NEAR(at(5000, 0.5f), -6.02, 0.1);
    EXPECT_EQ(at(20000), 1000); // not there yet
    helper.clear();
    EXPECT_TRUE(helper.cleared());
}
