#include "platform/threads/RealtimeSignal.h"

#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::spinUntil;

TEST(RealtimeSignal, IsHeardOnTheQueue) {
    const Queue queue("signals");
    std::atomic<int> calls{0}, elsewhere{0};
    {
        RealtimeSignal signal(queue, [&] {
            ++calls;
            elsewhere += !queue.isCurrent();
        });
        EXPECT_EQ(calls, 0);
        signal.send();
        EXPECT_TRUE(spinUntil([&] { return calls == 1; }));
        queue.sync([&] { // what cannot be answered now is answered once
            for (int i = 0; i < 20; ++i) {
                signal.send();
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
        EXPECT_TRUE(spinUntil([&] { return calls >= 2; }));
        queue.sync([&] { EXPECT_EQ(calls, 2); });
        signal.send();
    }
    queue.sync([] {});
    const int before = calls;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(calls, before) << "the signal has gone";
    EXPECT_EQ(elsewhere, 0);
}
