#include "platform/object/Result.h"
#include "platform/threads/Locks.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/Queue.h"
#include "platform/threads/RunLoopThread.h"

#include <future>
#include <gtest/gtest.h>
#include <latch>
#include <set>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace vela {
namespace {

TEST(Queue, ThreadsDoNotInheritTheLowPriorityOfWhoNeedsThem) {
    const auto niceness = [] { return getpriority(PRIO_PROCESS, id_t(gettid())); };
    const int ordinary = niceness();
    constexpr int count = 64; // more than there are idle threads
    for (auto [quality, wanted] :
         {std::pair(Queue::Quality::UserInitiated, ordinary), {Queue::Quality::Utility, std::min(ordinary + 5, 19)}}) {
        const auto allRun = std::make_shared<std::latch>(count + 1);
        std::atomic<int> wrong = 0;
        Queue::global(Queue::Quality::Background).async([=, &wrong] {
            for (int i = 0; i < count; ++i)
                Queue("urgent", Queue::Serial, quality).async([=, &wrong] {
                    wrong += niceness() != wanted;
                    allRun->arrive_and_wait();
                });
        });
        allRun->arrive_and_wait();
        EXPECT_EQ(wrong, 0) << wanted;
    }
}

// Otherwise each has a turn before its time of rest is over, and after one busy moment all stay for ever.
TEST(Queue, FewThreadsDoWhatFewCanDo) {
    constexpr int many = 48;
    const auto allRun = std::make_shared<std::latch>(many);
    for (int i = 0; i < many; ++i) Queue("busy").async([=] { allRun->arrive_and_wait(); });
    allRun->wait();
    std::set<pid_t> threads;
    for (int i = 0; i < 200; ++i) {
        std::promise<pid_t> thread;
        Queue("calm").async([&] { thread.set_value(gettid()); });
        threads.insert(thread.get_future().get());
    }
    EXPECT_LT(threads.size(), size_t(many / 2));
}

TEST(Queue, RunsTheBlocksOfAllThreadsInOrderAndOneAtATime) {
    const Queue queue("order");
    std::vector<int> last(8, -1); // unguarded on purpose
    bool isOrdered = true;
    int count = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 5000; ++i) {
                const auto block = [&, t, i] {
                    isOrdered = isOrdered && last[t] == i - 1;
                    last[t] = i;
                    ++count;
                };
                if (i % 16 == 0)
                    queue.sync(block);
                else
                    queue.async(block);
            }
        });
    for (auto& thread : threads) thread.join();
    queue.sync([] {});
    EXPECT_TRUE(isOrdered);
    EXPECT_EQ(count, 8 * 5000);
}

TEST(Queue, KnowsItselfThroughNestedSyncs) {
    const Queue one("one"), two("two"), three("three", Queue::Concurrent);
    EXPECT_FALSE(one.isCurrent());
    bool ranInside = false;
    one.sync([&] {
        two.sync([&] {
            three.sync([&] {
                EXPECT_TRUE(one.isCurrent() && two.isCurrent() && three.isCurrent());
                one.sync([&] { two.sync([&] { ranInside = true; }); }); // would wait for itself for ever
            });
            EXPECT_FALSE(three.isCurrent());
            Semaphore done;
            three.async([&] {
                EXPECT_TRUE(three.isCurrent());
                EXPECT_FALSE(one.isCurrent() || two.isCurrent());
                done.give();
            });
            done.take();
        });
    });
    EXPECT_TRUE(ranInside);
    EXPECT_FALSE(one.isCurrent());
}

TEST(Queue, GoesOnAfterExceptions) {
    for (auto kind : {Queue::Serial, Queue::Concurrent}) {
        const Queue queue("throwing", kind);
        queue.async([] { throw std::runtime_error("expected by the test"); });
        EXPECT_THROW(queue.sync([] { throw std::logic_error("for the caller"); }), std::logic_error);
        EXPECT_EQ(queue.syncResult([] { return 42; }), 42);
    }
}

TEST(Queue, LivesUntilItsLastBlockHasRunAndFreesEachAtOnce) {
    Semaphore start, done;
    auto held = std::make_shared<int>(1);
    std::weak_ptr<int> weak = held;
    bool wasFreed = false;
    {
        const Queue queue("short-lived");
        queue.async([&start] { start.take(); });
        queue.async([held = std::move(held)] {});
        queue.async([&] {
            wasFreed = weak.expired();
            done.give();
        });
    }
    start.give();
    ASSERT_TRUE(done.takeWithin(Seconds(60)));
    EXPECT_TRUE(wasFreed);
}

// More waiting blocks than processors, all waiting for the one behind them.
TEST(Queue, GrowsWhenItsThreadsWait) {
    const int count = int(std::thread::hardware_concurrency()) * 3;
    const Queue queue("waiting", Queue::Concurrent);
    Semaphore go, done;
    for (int i = 0; i < count; ++i)
        queue.async([&] {
            go.take();
            done.give();
        });
    queue.async([&] {
        for (int i = 0; i < count; ++i) go.give();
        done.give();
    });
    for (int i = 0; i <= count; ++i) ASSERT_TRUE(done.takeWithin(Seconds(60)));
}

TEST(Queue, DelaysBlocks) {
    const Queue queue("delays");
    Semaphore done;
    std::string order;
    const auto start = std::chrono::steady_clock::now();
    queue.after(Seconds(0.08), [&] {
        order += 'c';
        done.give();
    });
    queue.after(Seconds(0.04), [&] { order += 'a'; });
    queue.after(Seconds(0.04), [&] { order += 'b'; });
    ASSERT_TRUE(done.takeWithin(Seconds(60)));
    EXPECT_EQ(order, "abc");
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(80));
}

TEST(RunLoopThread, DrainsWhenItStops) {
    int count = 0;
    {
        RunLoopThread thread("drained");
        Semaphore start;
        thread.post([&] { start.take(); });
        for (int i = 0; i < 100; ++i) thread.post([&] { ++count; });
        thread.post([] { throw std::runtime_error("expected by the test"); });
        thread.post([&] {
            EXPECT_TRUE(thread.isCurrent());
            thread.stop(); // only says so here
            EXPECT_FALSE(thread.post([] {}));
        });
        start.give();
        thread.stop();
        EXPECT_FALSE(thread.post([&] { ++count; }));
    }
    EXPECT_EQ(count, 100);
}

// The thread's last block may be the one to let go of it.
TEST(RunLoopThread, MayEndItself) {
    Semaphore done;
    auto thread = std::make_shared<RunLoopThread>("ends itself");
    auto* raw = thread.get();
    raw->post([&done, thread = std::move(thread)]() mutable {
        thread.reset();
        done.give();
    });
    EXPECT_TRUE(done.takeWithin(Seconds(60)));
}

} // namespace
} // namespace vela
