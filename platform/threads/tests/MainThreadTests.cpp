#include "platform/testing/Testing.h"
#include "platform/threads/Locks.h"
#include "platform/threads/MainThread.h"

#include <QDialog>
#include <QEventLoop>
#include <QTimer>
#include <gtest/gtest.h>
#include <thread>

namespace vela {
namespace {

using vela::testing::spinUntil;

TEST(MainThread, HopsInlineOnTheMainThreadAndInOrderFromElsewhere) {
    bool ran = false;
    dispatch_async_to_main_if_needed([&] { ran = true; });
    EXPECT_TRUE(ran);

    std::vector<int> order;
    std::atomic<bool> isDone{false};
    std::thread thread([&] {
        EXPECT_FALSE(isMainThread());
        for (int i = 0; i < 100; ++i)
            dispatch_async_to_main_if_needed([&, i] {
                EXPECT_TRUE(isMainThread());
                order.push_back(i);
            });
        dangerously_dispatch_sync_to_main_if_needed([&] { order.push_back(100); });
        EXPECT_EQ(order.size(), 101u); // the hop has waited
        EXPECT_THROW(Queue::main().sync([] { throw std::logic_error("for the caller"); }), std::logic_error);
        isDone = true;
    });
    EXPECT_TRUE(spinUntil([&] { return isDone.load(); }));
    thread.join();
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

// A queue's block that waits for the main thread still holds the queue: asking for it there must not wait.
TEST(MainThread, KnowsTheQueueThatWaitsForIt) {
    const Queue queue("waits for main");
    std::atomic<bool> isDone{false};
    queue.async([&] {
        Queue::main().sync([&] {
            EXPECT_TRUE(queue.isCurrent());
            queue.sync([&] { isDone = true; });
        });
    });
    EXPECT_TRUE(spinUntil([&] { return isDone.load(); }));
}

// A modal window opened by a block of the main queue, while more blocks wait behind it.
TEST(MainThread, GoesOnInsideModalEventLoops) {
    const auto target = make<Object>();
    int hops = 0, ticks = 0, coalesced = 0, delayed = 0;
    bool isClosed = false;
    QDialog dialog;
    Queue::main().async([&] {
        dialog.exec();
        isClosed = true;
    });
    Queue::main().async([&] { ++hops; });
    std::thread thread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        dangerously_dispatch_sync_to_main_if_needed([&] { ++hops; });
        Queue::main().async([&] {
            for (int i = 0; i < 3; ++i) performCoalesced(target, "update", [&] { ++coalesced; });
            performDelayed(
                target, "later", [&] { ++delayed; }, {}, Seconds(0.02));
        });
    });
    const Timer timer(Queue::main(), Seconds(0.01), [&] {
        if (++ticks >= 20 && delayed > 0) dialog.accept();
    });
    EXPECT_TRUE(spinUntil([&] { return isClosed; }));
    thread.join();
    EXPECT_EQ(hops, 2);
    EXPECT_EQ(coalesced, 1);
    EXPECT_EQ(delayed, 1);
}

// A block that keeps asking for the next one must leave room for windows and timers.
TEST(MainThread, LetsOthersHaveTheirTurn) {
    bool isOver = false;
    std::function<void()> again = [&] {
        if (!isOver) Queue::main().async(again);
    };
    again();
    QTimer::singleShot(5, [&] { isOver = true; });
    EXPECT_TRUE(spinUntil([&] { return isOver; }));
    spinUntil([] { return false; }, 10); // the last round
}

TEST(MainThread, CoalescesByTargetKeyAndArgument) {
    auto one = make<Object>(), two = make<Object>();
    QStringList calls;
    const auto request = [&](const Ref<Object>& target, const char* name, const QVariant& argument = {}) {
        performCoalesced(
            target, "key", [&calls, name] { calls += name; }, argument);
    };
    request(one, "replaced");
    request(one, "with argument", 1);
    request(one, "with another", 2);
    request(two, "of another");
    request(one, "last");
    performDelayed(one, "key", [&] { calls += "not coalesced"; });
    performDelayed(one, "cancelled", [&] { calls += "cancelled"; });
    cancelDelayed(one.get(), "cancelled");
    EXPECT_TRUE(spinUntil([&] { return calls.size() >= 5; }));
    EXPECT_EQ(calls, QStringList({"with argument", "with another", "of another", "last", "not coalesced"}));

    calls.clear();
    request(one, "cancelled with all");
    request(two, "of nobody");
    cancelAllDelayed(one.get());
    two.reset();
    bool isOver = false;
    Queue::main().async([&] { isOver = true; });
    EXPECT_TRUE(spinUntil([&] { return isOver; }));
    EXPECT_EQ(calls, QStringList());
}

} // namespace
} // namespace vela
