#include "app/core/sources/base/LayerClock.h"

#include <algorithm>

namespace vela {

bool LayerClock::advance(double time) {
    constexpr double otherClock = 1, silence = 0.25; // seconds
    const double now = hostSeconds();
    const bool isLeftAlone = now - lastAdvance_ > silence;
    for (double last = last_; last < time || (isLeftAlone && last - time > otherClock);) {
        if (!last_.compare_exchange_weak(last, time)) continue;
        lastAdvance_ = now;
        return true;
    }
    return false;
}

void LayerClock::skipTo(double time) {
    last_ = std::max<double>(last_, time);
    lastAdvance_ = hostSeconds();
}

} // namespace vela
