#include "platform/threads/Locks.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace vela {
namespace {

template <typename F> auto onAnotherThread(F&& block) {
    std::invoke_result_t<F> result;
    std::thread([&] { result = block(); }).join();
    return result;
}

TEST(RecursiveLock, LetsGoEntirelyAndComesBack) {
    RecursiveLock lock;
    const auto isFree = [&] {
        return onAnotherThread([&] {
            const bool isTaken = lock.try_lock();
            if (isTaken) lock.unlock();
            return isTaken;
        });
    };
    lock.lockRecursive(3);
    EXPECT_EQ(lock.recursiveCount(), 3);
    EXPECT_FALSE(isFree());
    EXPECT_EQ(onAnotherThread([&] { return lock.totalUnlock(); }), 0); // not its to unlock
    EXPECT_EQ(lock.recursiveCount(), 3);
    EXPECT_EQ(lock.totalUnlock(), 3);
    EXPECT_TRUE(isFree());
    EXPECT_EQ(lock.totalUnlock(), 0);
    lock.lockRecursive(-1);
    EXPECT_EQ(lock.recursiveCount(), 0);
}

TEST(Semaphore, GivesEachPermitOnce) {
    Semaphore permits(2);
    EXPECT_TRUE(permits.tryTake() && permits.tryTake());
    EXPECT_FALSE(permits.tryTake());
    EXPECT_FALSE(permits.takeWithin(std::chrono::milliseconds(5)));
    std::atomic<int> taken{0};
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 1000; ++i) {
                permits.take();
                ++taken;
            }
        });
    for (int i = 0; i < 4000; ++i) permits.give();
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(taken, 4000);
    EXPECT_FALSE(permits.tryTake());
}

} // namespace
} // namespace vela
