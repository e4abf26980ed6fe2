#pragma once

#include <cmath>
#include <mutex>
#include <optional>

namespace vela {

// Lays the times of a live stream on the host's clock: just so late that its latest samples are there in time. A stream
// that eats up its margin is delayed more, and one that needs less is delayed less, so slowly that nobody hears it.
// Only sound that came too late, and would leave a gap anyway, moves it at once. Safe from any thread.
class PlayoutClock {
public:
    static constexpr double leastMargin = 0.04; // s that the latest samples wait
    static constexpr double slew = 0.002;       // s a second; the sound's speed follows that

    enum class Track { Sound, Picture };
    // A sample of that stream time can be heard or seen from `now` on, by the host's clock.
    void arrived(Track track, double time, double now);
    // The next sample counts as the first; those that still wait are skipped.
    void restart();
    // The sender was made to wait, so it is ahead on purpose and nothing is to be skipped.
    void senderWaited();
    // When it is due by the host's clock; none for a sample that is skipped to catch up.
    std::optional<double> due(double time) const;

private:
    bool givesWay(Track track, double now);
    void skip(double seconds, double now);
    void watch(double now);

    mutable std::mutex mutex_;
    std::optional<double> offset_; // from the stream's time to the host's
    double goal_ = 0;              // to which the offset moves
    double begun_ = 0, last_ = 0;
    double lastSound_ = -INFINITY, lastGoodPicture_ = 0;
    double skipsBefore_ = -INFINITY;
    double margin_ = leastMargin; // more for a while after a stream that seemed steady was late
    bool wasSteady_ = false;
    double watch_ = 3, watchedSince_ = 0; // s over which the least offset that would do is taken
    double needed_ = -INFINITY;
    bool hasSenderWaited_ = false, hasSkipped_ = false;
};

} // namespace vela
