#include "platform/vendors/decklink/CaptureGrid.h"

namespace vela {

CaptureGrid& CaptureGrid::shared() {
    static auto& grid = *new CaptureGrid; // inputs may run to the very end
    return grid;
}

MediaTime CaptureGrid::place(double hostSeconds, const MediaTime& frameDuration) {
    constexpr double tolerance = 0.25; // frames
    constexpr double following = 0.05; // of each frame's deviation
    constexpr double memory = 1;       // s
    const double period = frameDuration.seconds();
    const auto stamp = [&](int64_t frame) { return MediaTime(frame * frameDuration.value, frameDuration.timescale); };

    std::lock_guard lock(mutex_);
    std::erase_if(beats_, [&](const Beat& beat) { return hostSeconds - beat.seconds > memory; });
    for (Beat& beat : beats_) {
        const double frames = (hostSeconds - beat.seconds) / period, whole = std::round(frames);
        if (beat.frameDuration != frameDuration || std::abs(frames - whole) > tolerance) continue;
        beat.frame += int64_t(whole);
        beat.seconds += (whole + (frames - whole) * following) * period;
        return stamp(beat.frame);
    }
    beats_.push_back({frameDuration, std::llround(hostSeconds / period), hostSeconds});
    return stamp(beats_.back().frame);
}

} // namespace vela
