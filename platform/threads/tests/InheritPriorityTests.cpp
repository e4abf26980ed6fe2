#include "platform/threads/InheritPriority.h"

#include "platform/threads/HostClock.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sched.h>
#include <thread>

namespace vela {
namespace {

bool schedule(int policy, int priority = 0) {
    const sched_param parameters{.sched_priority = priority};
    return sched_setscheduler(0, policy, &parameters) == 0;
}

// All on one processor: the holder, last in line, has work to do before it lets go, and another thread never rests.
TEST(InheritPriority, AThreadInRealTimeIsNotHeldUpByOrdinaryWork) {
    std::mutex mutex;
    inheritPriority(mutex);
    std::atomic<bool> isHeld = false, isOver = false, isAllowed = true;
    double waited = 0;
    std::thread([&] {
        cpu_set_t one;
        CPU_ZERO(&one);
        CPU_SET(unsigned(sched_getcpu()), &one);
        sched_setaffinity(0, sizeof one, &one);
        std::thread holder([&] {
            std::lock_guard lock(mutex);
            schedule(SCHED_IDLE);
            isHeld = true;
            for (volatile int i = 0; i < 20'000'000;) i = i + 1;
        });
        while (!isHeld) std::this_thread::yield();
        std::thread other([&] {
            while (!isOver) {
            }
        });
        if ((isAllowed = schedule(SCHED_RR, 1))) {
            const double begin = hostSeconds();
            mutex.lock();
            waited = hostSeconds() - begin;
            mutex.unlock();
        }
        isOver = true;
        holder.join();
        other.join();
    }).join();
    if (!isAllowed) GTEST_SKIP() << "This user may not run threads in real time.";
    EXPECT_LT(waited, 1);
}

} // namespace
} // namespace vela
