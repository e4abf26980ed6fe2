#pragma once

#include <deque>

namespace vela {

// Keeps a film's pictures with its sound, in whole frames and by the mean of a second, so that they run evenly.
class SoundFollower {
public:
    // Once for each frame: by how many seconds the pictures' own clock is ahead of what is heard.
    void add(double lead, double frameDuration);
    // Seconds by which to hold the pictures back; negative moves them forward.
    double correction() const { return correction_; }

private:
    std::deque<double> leads_;
    double mean_ = 0, correction_ = 0;
};

} // namespace vela
