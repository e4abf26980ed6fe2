#include "platform/threads/Locks.h"

#include "platform/threads/HostClock.h"

#include <cerrno>
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace vela {

void RecursiveLock::lock() {
    mutex_.lock();
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    depth_.fetch_add(1, std::memory_order_relaxed);
}

bool RecursiveLock::try_lock() {
    if (!mutex_.try_lock()) return false;
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    depth_.fetch_add(1, std::memory_order_relaxed);
    return true;
}

void RecursiveLock::unlock() {
    if (depth_.fetch_sub(1, std::memory_order_relaxed) == 1) owner_.store({}, std::memory_order_relaxed);
    mutex_.unlock();
}

long RecursiveLock::totalUnlock() {
    if (!isHeldByCurrentThread()) return 0;
    const long depth = recursiveCount();
    for (long i = 0; i < depth; ++i) unlock();
    return depth;
}

void RecursiveLock::lockRecursive(long depth) {
    for (long i = 0; i < depth; ++i) lock();
}

bool Semaphore::tryTake() {
    while (sem_trywait(&semaphore_) != 0)
        if (errno != EINTR) return false;
    return true;
}

void Semaphore::take() {
    while (sem_wait(&semaphore_) != 0) {
    } // interrupted by a signal
}

bool Semaphore::takeWithin(std::chrono::duration<double> time) {
    const auto due = std::chrono::nanoseconds((Clock::now() + clockSpan(time)).time_since_epoch()).count();
    const timespec end{due / 1'000'000'000, due % 1'000'000'000};
    while (sem_clockwait(&semaphore_, CLOCK_MONOTONIC, &end) != 0)
        if (errno != EINTR) return false;
#ifdef __SANITIZE_THREAD__
    __tsan_acquire(&semaphore_); // the sanitizer knows all of these calls but that one
#endif
    return true;
}

} // namespace vela
