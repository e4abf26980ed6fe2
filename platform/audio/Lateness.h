#pragma once

#include <cstdint>
#include <limits>
#include <optional>

namespace vela {

// How many frames pass from one host time to another; fewer than none when that comes first.
int64_t framesBetween(uint64_t from, uint64_t to, double sampleRate);

// Keeps who reads live sound as far behind its writer as was intended. The clocks of both differ, and either may be
// held up. Sound is handed over in steps, so what counts is how far apart both are in time, and not how much is in
// store. Used by the thread that reads, which may be a real-time one.
class Lateness {
public:
    // To be told before each read of `frames` how many frames of time they are behind the writer. Answers how many to
    // leave out first: none, until so many are too late that it would take long to catch up.
    uint32_t follow(int64_t behind, uint32_t frames, uint32_t intended);
    // The same for a reader that has no intention of its own: it stays as far behind as it was in its first second.
    uint32_t follow(int64_t behind, uint32_t frames);
    // How fast to read from now on: 1, or up to 0.1 % off, which nobody hears.
    double speed() const { return speed_; }
    // What was told until now counts no more.
    void forget();

    // To be told when nothing was there. Where that happens again soon, the machine is rough, and the reserve grows, by
    // up to one and a half times, until there was a calm minute.
    void ranDry();
    // What to keep for a reserve that was intended.
    uint32_t reserve(uint32_t intended) const { return intended + intended * halvesMore_ / 2; }

private:
    // Of the present second.
    int64_t least_ = std::numeric_limits<int64_t>::max(), sum_ = 0;
    uint32_t reads_ = 0, watched_ = 0; // frames

    std::optional<int64_t> usual_;
    uint32_t calmFor_ = std::numeric_limits<uint32_t>::max(); // frames since it ran dry
    uint32_t halvesMore_ = 0;
    double speed_ = 1;
};

} // namespace vela
