#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <semaphore.h>
#include <thread>

namespace vela {

// A mutex that its holder may take again, and that knows how deep it is held.
class RecursiveLock {
public:
    void lock();
    bool try_lock();
    void unlock();
    // The depth of the thread that holds it; only a hint to others.
    long recursiveCount() const { return depth_.load(std::memory_order_relaxed); }
    bool isHeldByCurrentThread() const { return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id(); }
    // Lets go entirely and answers the depth before; 0, and nothing happens, when the caller does not hold it.
    long totalUnlock(); // only tests call it
    // Takes it `depth` times: the way back from totalUnlock.
    void lockRecursive(long depth);

private:
    std::recursive_mutex mutex_;
    std::atomic<std::thread::id> owner_{};
    std::atomic<long> depth_{0};
};

// Permits that threads take and give back. `tryTake` and `give` never wait, so render and audio threads may use them.
// It may go as soon as the last permit has been taken, also while the giver is still on its way out.
class Semaphore {
public:
    explicit Semaphore(int permits = 0) { sem_init(&semaphore_, 0, unsigned(permits)); }
    ~Semaphore() { sem_destroy(&semaphore_); }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    bool tryTake();
    void take();
    // False when none came within the time.
    bool takeWithin(std::chrono::duration<double> time);
    void give() { sem_post(&semaphore_); }

private:
    sem_t semaphore_;
};

} // namespace vela
