#pragma once

#include <array>
#include <limits>

namespace vela {

// What a level meter shows: volume, panorama (0.5 is the centre) and six left and right levels in dB.
struct HYAudioMeterValues {
    float volume = 1, pan = 0.5f;
    std::array<float, 12> levels;

    constexpr HYAudioMeterValues() { levels.fill(-std::numeric_limits<float>::infinity()); }
};

// Where on the meter the channel's level stands, usually from 0 to 1.
float HYAudioMeterValuesGetNormalizedLevel(const HYAudioMeterValues& values, int channel);

// From a slider's position to a volume that rises fast at first, and back. Both from 0 to 1.
double linearToQuadraticSlope(double position);
double quadraticToLinearSlope(double volume);

} // namespace vela
