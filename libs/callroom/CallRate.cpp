#include "libs/callroom/CallRate.h"

#include <algorithm>
#include <utility>

namespace vela {

void CallRate::follow(double fractionLost, double roundTripTime) {
    constexpr double longestWait = 0.25, forgotten = 0.005; // s, the latter each time
    const double before = std::exchange(lastTrip_, roundTripTime);
    const bool isNews = roundTripTime != before; // reports may be seconds apart
    // It is forgotten bit by bit: who goes on by a mobile network or a relay has a longer way, on which nothing waits.
    if (roundTripTime > 0) shortestTrip_ = std::min(roundTripTime, shortestTrip_ + forgotten);
    const double wait = roundTripTime - shortestTrip_;
    const bool isFull = isNews && std::min(wait, before - shortestTrip_) > longestWait; // one late report tells nothing
    const double factor = isFull                                          ? 0.5
                          : fractionLost > 0.1                            ? 0.8
                          : fractionLost < 0.05 && wait < longestWait / 2 ? 1.08
                                                                          : 1;
    rate_ = std::clamp(int(rate_ * factor), lowest, highest);
}

} // namespace vela
