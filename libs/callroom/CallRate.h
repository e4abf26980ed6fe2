#pragma once

#include <cmath>

namespace vela {

// Fits the picture that a partner gets to the line, of which the show's own stream needs a part. A little loss is no
// sign of a full line. Packets that wait are: most modems let them wait for seconds before they lose any. In bit/s.
class CallRate {
public:
    static constexpr int lowest = 200'000, highest = 2'500'000;

    int now() const { return rate_; }
    // Once a second, with what the partner has reported last: the share of lost packets, and the seconds from here to
    // there and back, 0 while they are not known.
    void follow(double fractionLost, double roundTripTime);

private:
    int rate_ = 1'500'000;
    double lastTrip_ = 0, shortestTrip_ = INFINITY;
};

} // namespace vela
