#pragma once

#include <algorithm>
#include <cmath>

namespace vela {

// Tells when a sender has handed over what it had gathered before, and goes on at the pace of the stream.
class Backlog {
public:
    // For each sample, with the host's time at which it came.
    bool isLeft(double time, double now) {
        first_ = std::min(first_, time);
        if (time - now > lead_ + leastGrowth) lead_ = time - now, grown_ = now;
        return now - grown_ < calm;
    }
    // Nobody gathers as much of a live stream: it must all be in store.
    bool isEndless(double time) const { return time - first_ > 20; }

private:
    static constexpr double leastGrowth = 0.04, calm = 0.25; // s
    double first_ = INFINITY, lead_ = -INFINITY, grown_ = 0;
};

} // namespace vela
