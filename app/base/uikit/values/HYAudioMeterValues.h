#pragma once

#include <array>
#include <limits>

namespace vela {

// What a level meter shows: volume, panorama (0.5 is the centre) and levels in dB, where −∞ is silence.
struct HYAudioMeterValues {
    using Stereo = std::array<float, 2>; // left and right
    static constexpr Stereo Silence{-std::numeric_limits<float>::infinity(), -std::numeric_limits<float>::infinity()};

    // A level as it is heard in a mix, and at the source's own gain.
    struct Level {
        Stereo heard = Silence, own = Silence;
    };

    float volume = 1, pan = 0.5f;
    Level filteredPeak; // rises at once and falls slowly; meters draw the one that is heard
    Level peak, rms;
};

// Where on the meter the channel's level stands, usually from 0 to 1.
float HYAudioMeterValuesGetNormalizedLevel(const HYAudioMeterValues& values, int channel);

// From a slider's position to a volume that rises fast at first, and back. Both from 0 to 1.
double linearToQuadraticSlope(double position);
double quadraticToLinearSlope(double volume);

} // namespace vela
