#include "platform/testing/Testing.h"
#include "platform/testing/traps/RealtimeTraps.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Locks.h"
#include "platform/threads/PreciseTimer.h"
#include "platform/threads/Queue.h"
#include "platform/threads/Realtime.h"

#include <cmath>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace vela {
namespace {

void sleepFor(double seconds) {
    std::this_thread::sleep_for(Seconds(seconds));
}

TEST(Timer, RepeatsOnItsQueueUntilItGoes) {
    const Queue queue("ticks");
    int ticks = 0;
    bool isOnQueue = true;
    Semaphore third;
    const double start = hostSeconds();
    {
        const Timer timer(
            queue, Seconds(0.02),
            [&] {
                isOnQueue = isOnQueue && queue.isCurrent();
                if (++ticks == 3) third.give();
            },
            Seconds(0));
        EXPECT_TRUE(timer.isActive());
        ASSERT_TRUE(third.takeWithin(Seconds(60)));
        EXPECT_GE(hostSeconds() - start, 0.04); // at once, then twice the interval
    }
    const int atEnd = queue.syncResult([&] { return ticks; });
    sleepFor(0.05);
    EXPECT_EQ(queue.syncResult([&] { return ticks; }), atEnd);
    EXPECT_TRUE(isOnQueue);
}

TEST(Timer, MakesNoCallsWhileSuspended) {
    const Queue queue("suspended ticks");
    std::atomic<int> ticks{0};
    Timer timer(queue, Seconds(0.01), [&] { ++ticks; });
    timer.suspend();
    timer.suspend();
    queue.sync([] {});
    const int before = ticks;
    sleepFor(0.1);
    timer.resume();
    sleepFor(0.03);
    EXPECT_EQ(ticks, before);
    const double resumed = hostSeconds();
    timer.resume();
    while (ticks < before + 5) sleepFor(0.001);
    EXPECT_GE(hostSeconds() - resumed, 0.035); // those missed are not made up for
    timer.suspend();
    timer.cancel();
    timer.resume();
    EXPECT_FALSE(timer.isActive());
    queue.sync([] {});
}

TEST(Timer, NeitherOverlapsNorPilesUp) {
    std::atomic<int> running{0}, slowTicks{0};
    std::atomic<bool> hasOverlapped{false};
    const Queue others("others", Queue::Concurrent);
    auto held = std::make_shared<int>(0);
    const std::weak_ptr<int> weak = held;
    Timer slow(others, Seconds(0.005), [&, held = std::move(held)] {
        if (++running > 1) hasOverlapped = true;
        sleepFor(0.012);
        --running;
        ++slowTicks;
    });
    const Queue queue("held up");
    int ticks = 0;
    Timer timer(queue, Seconds(0.005), [&] { ++ticks; });
    double end = 0;
    const int before = queue.syncResult([&] {
        sleepFor(0.2); // 40 intervals
        end = hostSeconds();
        return ticks;
    });
    const int after = queue.syncResult([&] { return ticks; });
    EXPECT_LT(after - before, 10 + (hostSeconds() - end) / 0.005);
    timer.cancel();
    queue.sync([] {});
    while (slowTicks < 5) sleepFor(0.001);
    slow.cancel();
    EXPECT_TRUE(vela::testing::spinUntil([&] { return weak.expired(); })); // the last call is over
    EXPECT_FALSE(hasOverlapped);
}

TEST(Timer, CallsOnceAndFreesItsBlock) {
    const Queue queue("once");
    auto held = std::make_shared<int>(0);
    std::weak_ptr<int> weak = held;
    auto timer = Timer::once(queue, Seconds(0.01), [held = std::move(held)] { ++*held; });
    auto dropped = Timer::once(queue, Seconds(0.2), [] { FAIL() << "it went first"; });
    dropped = Timer();
    EXPECT_TRUE(vela::testing::spinUntil([&] { return weak.expired(); }));
    EXPECT_FALSE(timer.isActive());
    sleepFor(0.25);
    queue.sync([] {});
}

// A tick lasts two and a half intervals: the two that it covers are skipped and the grid stays.
TEST(PreciseTimer, SkipsWhatIsPastAndKeepsItsGrid) {
    constexpr double step = 40'000'000 + 1 / 3.0; // ns
    std::vector<uint64_t> scheduled, skipped;
    Semaphore done;
    HYPreciseTimer timer(
        step / 1e9,
        [&](uint64_t due) {
            scheduled.push_back(due);
            if (scheduled.size() == 2) sleepFor(0.1);
            if (scheduled.size() == 4) done.give();
        },
        [&](uint64_t due) { skipped.push_back(due); });
    EXPECT_TRUE(timer.startTimer());
    EXPECT_FALSE(timer.startTimer());
    EXPECT_EQ(timer.scheduleBlock([](uint64_t) {}), -1);
    ASSERT_TRUE(done.takeWithin(Seconds(60)));
    EXPECT_EQ(timer.stopTimerSync(), 0);
    EXPECT_EQ(timer.stopTimerSync(), -1);

    std::vector<uint64_t> all = scheduled;
    all.insert(all.end(), skipped.begin(), skipped.end());
    std::ranges::sort(all);
    for (size_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i], all[0] + uint64_t(std::llround(double(i) * step)));
    const auto wasSleptOver = [&](uint64_t due) { return due > scheduled[1] && due < scheduled[2]; };
    EXPECT_GE(std::ranges::count_if(skipped, wasSleptOver), 2);
}

// A tick that a rest has slept over is made up for before the rest's end is told.
TEST(PreciseTimer, WakesLessOftenAtRestAndAtOnceAfterIt) {
    constexpr uint64_t step = 40'000'000; // ns
    std::atomic<uint64_t> last{0}, shortest{UINT64_MAX};
    std::atomic<int> ticks{0};
    HYPreciseTimer timer(step / 1e9, [&](uint64_t due) {
        if (ticks++) shortest = std::min<uint64_t>(shortest, due - last);
        last = due;
    });
    timer.startTimer();
    for (const uint64_t sleptFor : {step / 2, 3 * step / 2, 5 * step / 2}) {
        timer.setResting(true);
        const int before = ticks;
        while (ticks < before + 2) sleepFor(0.0005); // the first may have been waited for already
        shortest = UINT64_MAX;
        while (ticks < before + 4) sleepFor(0.0005);
        EXPECT_GE(shortest, 3 * step - 1);
        while (hostTime() < last + sleptFor) sleepFor(0.0005);
        const uint64_t end = hostTime();
        timer.setResting(false);
        EXPECT_GT(last + step, end);
        const int awake = ticks;
        shortest = UINT64_MAX;
        while (shortest > step + 1 && ticks < awake + 100) sleepFor(0.0005);
        EXPECT_LE(shortest, step + 1);
    }
}

TEST(PreciseTimer, AllocatesNothingForATick) {
    vela::testing::RealtimeTraps traps;
    std::optional<RealtimeScope> betweenTicks;
    int ticks = 0;
    Semaphore done;
    HYPreciseTimer timer(
        0.002,
        [&](uint64_t) {
            if (++ticks == 1) betweenTicks.emplace();
            if (ticks % 4 == 0) sleepFor(0.005);
            if (ticks == 20) {
                betweenTicks.reset();
                done.give();
            }
        },
        [](uint64_t) {});
    timer.startTimer();
    ASSERT_TRUE(done.takeWithin(Seconds(60)));
    EXPECT_EQ(traps.allocations(), 0) << traps.first();
}

TEST(PreciseTimer, StopsAtAnyMomentAndStartsAgain) {
    std::atomic<int> ticks{0};
    HYPreciseTimer timer(3600, [&](uint64_t) { ++ticks; }); // a stop that waited for the next tick would show
    for (int i = 0; i < 200; ++i) {
        ASSERT_TRUE(timer.startTimer());
        if (i % 2) {
            ASSERT_EQ(timer.stopTimerSync(), 0);
        } else {
            timer.stopTimer();
            while (timer.isRunning()) sleepFor(0.0001);
        }
    }
    EXPECT_EQ(ticks, 200); // the first tick comes at once
    EXPECT_FALSE(HYPreciseTimer(0, [](uint64_t) {}).startTimer());
    EXPECT_FALSE(HYPreciseTimer(1, {}).startTimer());
}

} // namespace
} // namespace vela
