#pragma once

#include <cstdint>
#include <limits>

namespace vela {

// Keeps who reads live sound as close behind its writer as was intended. The clocks of both differ, each may be held
// up, and both move in steps; so what counts is the least that was ever left over within a second. Used by the thread
// that reads, which may be a real-time one.
class Lateness {
public:
    // To be told after each read of `frames` how many more are there. `intended` of them are a reserve. Answers how
    // many to leave out before the next read: none, until so many are too late that it would take long to catch up.
    uint32_t afterRead(int64_t left, uint32_t frames, uint32_t intended);
    // How fast to read from now on: 1, or up to 0.1 % off, which nobody hears.
    double speed() const { return speed_; }
    // What was left over until now tells nothing any more.
    void forget();

private:
    int64_t least_ = std::numeric_limits<int64_t>::max();
    uint32_t watched_ = 0; // frames
    double speed_ = 1;
};

} // namespace vela
