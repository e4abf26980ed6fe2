#include "app/core/engines/ProgramClock.h"

namespace vela {

void ProgramClock::start(uint64_t now, const MediaTime& frameDuration) {
    if (!outputStartCPUTime_) outputStartCPUTime_ = now;
    frameDuration_ = frameDuration;
    anchor_ = now;
    next_ = 0;
}

void ProgramClock::setFrameDuration(const MediaTime& frameDuration) {
    if (frameDuration == frameDuration_) return;
    if (next_ > 0) {
        anchor_ = lastSlot();
        next_ = 1;
    }
    frameDuration_ = frameDuration;
}

uint64_t ProgramClock::slot(int64_t number) const {
    return anchor_ + uint64_t(__int128(number) * frameDuration_.value * 1'000'000'000 / frameDuration_.timescale);
}

double ProgramClock::masterTime() const {
    return double(nextSlot() - outputStartCPUTime_) / 1e9;
}

int64_t ProgramClock::slotsCovered(uint64_t end) const {
    const double periodsLate = double(int64_t(end - nextSlot())) / period();
    return periodsLate <= 1.25 ? 1 : int64_t(periodsLate + 0.75);
}

uint64_t ProgramClock::wakeTime() const {
    return lastSlot() + uint64_t(0.75 * period());
}

} // namespace vela
