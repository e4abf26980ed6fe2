#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

namespace vela::testing {

// Watches whether the machine itself stands still, as virtual ones do that share theirs with others: a thread of the
// highest priority on each processor notes when it was not woken in time. Nothing that this process does holds them up.
class MachineStalls {
public:
    MachineStalls();
    ~MachineStalls();

    // For how long some processor stood still between two host times, in ns.
    uint64_t timeWithin(uint64_t from, uint64_t to) const;
    // The longest of these times that began or ended there, as a whole.
    uint64_t longestAround(uint64_t from, uint64_t to) const;

private:
    struct Stall {
        uint64_t from, to;
    };
    void watch(int processor);

    std::atomic<bool> isEnding_{false};
    mutable std::mutex mutex_;
    std::vector<Stall> stalls_; // by their end
    std::vector<std::thread> threads_;
};

} // namespace vela::testing
