#include "platform/threads/Waits.h"

#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

void run(const Queue& queue, Seconds wait) {
    std::atomic<bool> isOver = false;
    queue.async([&] {
        mayWait(wait);
        isOver = true;
    });
    ASSERT_TRUE(testing::spinUntil([&] { return isOver.load(); }));
}

TEST(Waits, OfTheMainThreadAreShort) {
    mayWait(Seconds(10)); // what a test does beside the event loop is its own
    run(Queue("elsewhere"), Seconds(10));
    run(Queue::main(), Seconds(0.2));
    EXPECT_DEATH(run(Queue::main(), Seconds(0.3)), "run.* wants more patience than the main thread has: 0.3 s");
}

} // namespace
} // namespace vela
