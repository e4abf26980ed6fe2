#include "platform/testing/MachineStalls.h"

#include <algorithm>
#include <chrono>
#include <sched.h>

namespace vela::testing {

namespace {

constexpr uint64_t Nap = 2'000'000, Noticed = 4'000'000, Longest = 1'000'000'000; // ns

uint64_t hostTime() {
    return uint64_t(std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count());
}

} // namespace

MachineStalls::MachineStalls() {
    cpu_set_t processors;
    if (sched_getaffinity(0, sizeof processors, &processors)) return;
    for (int i = 0; i < CPU_SETSIZE; ++i)
        if (CPU_ISSET(i, &processors)) threads_.emplace_back([this, i] { watch(i); });
}

MachineStalls::~MachineStalls() {
    isEnding_ = true;
    for (auto& thread : threads_) thread.join();
}

void MachineStalls::watch(int processor) {
    cpu_set_t own;
    CPU_ZERO(&own);
    CPU_SET(processor, &own);
    sched_setaffinity(0, sizeof own, &own);
    const sched_param highest{.sched_priority = sched_get_priority_max(SCHED_FIFO)};
    sched_setscheduler(0, SCHED_FIFO, &highest);
    for (uint64_t before = hostTime(); !isEnding_;) {
        std::this_thread::sleep_for(std::chrono::nanoseconds(Nap));
        const uint64_t now = hostTime();
        if (now - before > Nap + Noticed) {
            std::lock_guard lock(mutex_);
            stalls_.push_back({before + Nap, now});
        }
        before = now;
    }
}

uint64_t MachineStalls::timeWithin(uint64_t from, uint64_t to) const {
    std::lock_guard lock(mutex_);
    auto next = std::upper_bound(stalls_.begin(), stalls_.end(), from,
                                 [](uint64_t time, const Stall& stall) { return time < stall.to; });
    // Stalls overlap, and one that ends later may have begun earlier.
    std::vector<Stall> within;
    for (; next != stalls_.end() && next->to < to + Longest; ++next)
        if (next->from < to) within.push_back({std::max(next->from, from), std::min(next->to, to)});
    std::sort(within.begin(), within.end(), [](const Stall& a, const Stall& b) { return a.from < b.from; });
    uint64_t time = 0, counted = from;
    for (const Stall& stall : within) {
        if (stall.to <= counted) continue;
        time += stall.to - std::max(stall.from, counted);
        counted = stall.to;
    }
    return time;
}

uint64_t MachineStalls::longestAround(uint64_t from, uint64_t to) const {
    std::lock_guard lock(mutex_);
    uint64_t longest = 0;
    for (const Stall& stall : stalls_)
        if (stall.from < to && stall.to > from) longest = std::max(longest, stall.to - stall.from);
    return longest;
}

} // namespace vela::testing
