#include "platform/threads/ParallelFor.h"

#include "platform/threads/Processors.h"
#include "platform/threads/RealtimeKit.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <sched.h>
#include <thread>
#include <vector>

using namespace vela;

// Every index exactly once, whoever calls and however deep.
TEST(ParallelFor, ServesNestedCallsFromManyThreads) {
    std::vector<std::thread> callers;
    std::atomic<int> wrong = 0;
    for (int t = 0; t < 4; ++t) {
        callers.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                std::array<int, 23 * 17> seen{};
                parallelFor(23, [&](int i) { parallelFor(17, [&](int k) { ++seen[size_t(i * 17 + k)]; }); });
                wrong += int(std::ranges::count_if(seen, [](int times) { return times != 1; }));
            }
        });
    }
    for (auto& caller : callers) caller.join();
    EXPECT_EQ(wrong, 0);
    parallelFor(0, [&](int) { ++wrong; });
    EXPECT_EQ(wrong, 0);
}

// Else a picture for the air waits for a helper that waits for some background job.
TEST(ParallelFor, HelpersGoBeforeOrdinaryWorkAndBehindSound) {
    const sched_param low{.sched_priority = 1}, none{};
    if (sched_setscheduler(0, SCHED_RR, &low) != 0) GTEST_SKIP() << "no right to real-time scheduling";
    sched_setscheduler(0, SCHED_OTHER, &none);
    const auto caller = std::this_thread::get_id();
    std::atomic<int> helped = 0, wrong = 0;
    for (int round = 0; round < 1000 && !helped; ++round) {
        parallelFor(64, [&](int) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            if (std::this_thread::get_id() == caller) return;
            sched_param now{};
            sched_getparam(0, &now);
            ++helped;
            wrong += now.sched_priority < 1 || now.sched_priority >= 10;
        });
    }
    EXPECT_GT(helped, 0);
    EXPECT_EQ(wrong, 0);
}

TEST(ParallelFor, HelpersComeWhenLittleWorkTurnsOutToBeMuch) {
    if (processorCount() < 2) GTEST_SKIP() << "there are no helpers";
    const auto caller = std::this_thread::get_id();
    std::atomic<int> helped = 0;
    const auto body = [&](int) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        helped += std::this_thread::get_id() != caller;
    };
    parallelFor(1000, body, 0);
    EXPECT_GT(helped, 0);
}

TEST(ParallelFor, HelpersLeaveOtherWorkForAnUrgentThread) {
    if (processorCount() < 2) GTEST_SKIP() << "there are no helpers";
    const auto wait = [](const auto& isOver) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!isOver() && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    const int threads = std::min(processorCount() - 1, helperPlaces()) + 1;
    std::atomic<int> filterBands = 0, frameBands = 0, filterBandsMeanwhile = 0;
    std::atomic<bool> isFrameDone = false;
    std::jthread filter([&] {
        parallelFor(threads * 10, [&](int) {
            // All helpers are in a band when the frame comes. One that takes another is lost to the frame.
            const bool isFirst = ++filterBands <= threads;
            wait([&] { return isFirst ? frameBands > 0 : bool(isFrameDone); });
        });
    });
    wait([&] { return filterBands == threads; });
    std::jthread([&] {
        setThreadUrgent(true);
        parallelFor(threads, [&](int) {
            filterBandsMeanwhile = filterBands - threads;
            ++frameBands;
            wait([&] { return frameBands == threads; });
        });
    }).join();
    EXPECT_LE(filterBandsMeanwhile, 1); // its caller goes on
    isFrameDone = true;
}
