#include "threads/ParallelFor.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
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
