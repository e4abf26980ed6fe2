#include "app/kinds/writers/recording/FreeSpaceHistory.h"

namespace vela {

void FreeSpaceHistory::add(int64_t bytes, double seconds) {
    if (bytes < 0) return;
    if (bytes == 0 || last_.bytes == 0) average_ = HYMovingAverage(average_.capacity());
    previous_ = std::exchange(last_, {int64_t(average_.averageWith(double(bytes))), seconds});
}

std::optional<int64_t> FreeSpaceHistory::secondsLeft() const {
    const int64_t used = previous_.bytes - last_.bytes;
    if (used <= 0 || last_.seconds <= previous_.seconds) return std::nullopt;
    return int64_t(double(last_.bytes) / double(used) * (last_.seconds - previous_.seconds));
}

} // namespace vela
