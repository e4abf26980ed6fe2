#include "platform/threads/Locks.h"

#include <gtest/gtest.h>
#include <shared_mutex>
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

TEST(ReadWriteLock, KeepsWritersAloneAndLetsEachSideInAgain) {
    ReadWriteLock lock;
    long one = 0, two = 0; // equal except while somebody writes
    std::atomic<bool> isTorn{false};
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 3000; ++i) {
                if (t < 2) {
                    std::scoped_lock outer(lock);
                    ++one;
                    std::shared_lock reading(lock);
                    std::scoped_lock inner(lock);
                    ++two;
                } else {
                    std::shared_lock outer(lock);
                    std::shared_lock inner(lock); // also when a writer waits by now
                    if (one != two) isTorn = true;
                }
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_FALSE(isTorn);
    EXPECT_EQ(one, 6000);
    std::shared_lock reading(lock);
    EXPECT_ANY_THROW(lock.lock()); // rather than wait for itself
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
