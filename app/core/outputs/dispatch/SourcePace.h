#pragma once

#include "platform/frames/MediaTime.h"

#include <algorithm>
#include <utility>

namespace vela {

// How long each picture of a source lasts. Cameras tell the pace that was asked of them, also while they take twice the
// time in the dark; with what they tell, every second picture would stay three times as long as the others.
class SourcePace {
public:
    // For a picture that belongs `moment` seconds after the beginning, and would follow the one before at `end`. What
    // it tells counts until pictures have come later than that for a while, and again as soon as one comes early. A
    // single pause changes nothing, and neither do pictures that come more often, as those of web pages.
    MediaTime follow(const MediaTime& told, double moment, const MediaTime& end) {
        constexpr double nearly = 1.1, pause = 3; // times what it tells
        const double usual = told.seconds(), late = moment - end.seconds();
        const double step = (moment - std::exchange(before_, moment)) / usual;
        if (std::exchange(told_, told) != told || late < -usual / 2)
            slowness_ = 1;
        else if (step < pause)
            slowness_ = std::max(1.0, slowness_ + (step - slowness_) / 20);
        if (slowness_ < nearly) return told;
        // It comes back into its time little by little.
        return MediaTime::fromSeconds(usual * slowness_ + std::min(late, 0.1) / 5, 120000);
    }

private:
    MediaTime told_;
    double before_ = 0;
    double slowness_ = 1; // the time that they take, by what they tell
};

} // namespace vela
