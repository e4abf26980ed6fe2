#pragma once

#include "platform/frames/MediaTime.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace vela {

// How long each picture of a source lasts. Cameras tell the pace that was asked of them, also while they take twice the
// time in the dark; with what they tell, every second picture would stay three times as long as the others.
class SourcePace {
public:
    // For a picture that belongs `moment` seconds after the beginning, and would follow the one before at `end`. What
    // it tells counts while that is nearly true, or changes, as with screens.
    MediaTime follow(const MediaTime& told, double moment, const MediaTime& end) {
        constexpr double following = 0.2, nearly = 0.1, pause = 0.22; // the last in seconds
        const double step = moment - std::exchange(before_, moment);
        if (std::exchange(told_, told) != told)
            ratio_ = 1;
        else if (step < pause)
            ratio_ += (step / told.seconds() - ratio_) * following;
        if (std::abs(ratio_ - 1) <= nearly) return told;
        const double late = std::max(moment - end.seconds(), 0.0); // is made up for little by little
        return MediaTime::fromSeconds(told.seconds() * ratio_ + late * following, 120000);
    }

private:
    MediaTime told_;
    double before_ = -INFINITY;
    double ratio_ = 1; // of the time that they take to what they tell
};

} // namespace vela
