#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace vela {

// The time that it took to carry out somebody's drawing, which happens later than the calls that recorded it and
// together with that of others. What ends up covered costs nothing.
class DrawingCost {
public:
    // While it lives, what this thread records on any canvas is charged to `cost`. Scopes nest; the inner one counts.
    class Scope {
    public:
        explicit Scope(std::shared_ptr<DrawingCost> cost);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        std::shared_ptr<DrawingCost> outer_;
    };
    // Null outside of all scopes.
    static const std::shared_ptr<DrawingCost>& current();

    // On the clock, not summed over the processors.
    std::atomic<uint64_t> nanoseconds = 0;
};

} // namespace vela
