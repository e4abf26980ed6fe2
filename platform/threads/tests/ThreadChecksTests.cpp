#include "platform/threads/ThreadChecks.h"

#include "platform/threads/MainThread.h"

#include <gtest/gtest.h>
#include <thread>

using namespace vela;

TEST(ThreadChecks, EndAtACallFromAnotherThread) {
    requireMainThread();
    std::thread([] {
        EXPECT_FALSE(isMainThread()); // as the process that dies remembers, a copy of this thread alone
        EXPECT_DEATH(requireMainThread(), "wants the main thread");
        const MainThreadStandIn reader;
        requireMainThread();
    }).join();
}

TEST(ThreadChecks, KnowTheQueue) {
    const Queue queue("mine");
    queue.sync([&] { requireCurrent(queue); });
    EXPECT_DEATH(requireCurrent(queue), "wants its own queue");
}
