#pragma once

#include <atomic>

namespace vela {

// A mutex for a few instructions at a time, at less than half the price of std::mutex. Whoever finds it taken looks
// again for about a microsecond and then sleeps in between, so that a thread of any priority gets to let it go.
class BriefLock {
public:
    void lock() {
        if (isTaken_.exchange(true, std::memory_order_acquire)) [[unlikely]]
            wait();
    }
    void unlock() { isTaken_.store(false, std::memory_order_release); }

private:
    void wait();

    std::atomic<bool> isTaken_ = false;
};

} // namespace vela
