#include "app/base/uikit/values/HYAudioMeterValues.h"

#include <cmath>
#include <numbers>

namespace vela {

float HYAudioMeterValuesGetNormalizedLevel(const HYAudioMeterValues& values, int channel) {
    const double level = values.filteredPeak.heard[channel];
    if (!(values.volume >= 0) || level == -std::numeric_limits<double>::infinity()) return 0;
    const double share = channel == 0 ? 1 - values.pan : values.pan;
    return float(values.volume * values.volume * std::exp(0.03 * level) * std::pow(2 * share, 1 / std::numbers::e));
}

double linearToQuadraticSlope(double position) {
    return 1 - (position - 1) * (position - 1);
}

double quadraticToLinearSlope(double volume) {
    return 1 - std::sqrt(1 - volume);
}

} // namespace vela
