#pragma once

#include <string>

namespace vela::testing {

// Counts, while it lives, what threads inside a RealtimeScope must not do. One at a time. Link vela_traps to use it
// (TEST_USES vela_traps); under the sanitizers, which watch the same calls, it only sees the log.
class RealtimeTraps {
public:
    RealtimeTraps();
    ~RealtimeTraps();
    RealtimeTraps(const RealtimeTraps&) = delete;
    RealtimeTraps& operator=(const RealtimeTraps&) = delete;

    int allocations() const; // and frees
    int locks() const;       // and waits
    int logs() const;
    int total() const { return allocations() + locks() + logs(); }
    // The calls that led to the first one, a line each.
    std::string first() const;
};

} // namespace vela::testing
