#include "platform/threads/ThreadChecks.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;

TEST(ThreadChecks, EndAtACallFromAnotherThread) {
    requireMainThread();
    EXPECT_DEATH(std::thread([] { requireMainThread(); }).join(), "wants the main thread");
    std::thread([] {
        const MainThreadStandIn reader;
        requireMainThread();
    }).join();
}

TEST(ThreadChecks, KnowTheQueue) {
    const Queue queue("mine");
    queue.sync([&] { requireCurrent(queue); });
    EXPECT_DEATH(requireCurrent(queue), "wants its own queue");
}
