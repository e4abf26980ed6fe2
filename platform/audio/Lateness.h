#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace vela {

// Keeps who reads live sound as close behind its writer as was intended. The clocks of both differ, each may be held
// up, and both move in steps; so what counts is the least that was ever left over within a second. Used by the thread
// that reads, which may be a real-time one.
class Lateness {
public:
    // To be told after each read of `frames` how many more are there. `intended` of them are a reserve. Answers how
    // many to leave out before the next read: none, until so many are too late that it would take long to catch up.
    uint32_t afterRead(int64_t left, uint32_t frames, uint32_t intended);
    // The same for a reader without a reserve of its own: it keeps what was left over, or missing, in its first second.
    uint32_t afterRead(int64_t left, uint32_t frames);
    // How fast to read from now on: 1, or up to 0.1 % off, which nobody hears.
    double speed() const { return speed_; }
    // What was left over until now tells nothing any more.
    void forget();

    // To be told when nothing was there. Where that happens again soon, the machine is rough, and the reserve grows, up
    // to double, until there was a calm minute.
    void ranDry();
    // What to keep for a reserve that was intended.
    uint32_t reserve(uint32_t intended) const { return intended + intended * halvesMore_ / 2; }

private:
    int64_t least_ = std::numeric_limits<int64_t>::max();
    uint32_t watched_ = 0; // frames
    std::optional<int64_t> usual_;
    uint32_t calmFor_ = std::numeric_limits<uint32_t>::max(); // frames since it ran dry
    uint32_t halvesMore_ = 0;
    double speed_ = 1;
};

} // namespace vela
