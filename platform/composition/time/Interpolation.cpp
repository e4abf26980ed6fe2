#include "platform/composition/time/Interpolation.h"

#include "platform/composition/PatchRegistry.h"
#include "platform/composition/time/FloatUtility.h"

#include <cmath>

namespace vela {

static const bool registered = PatchRegistry::add<Interpolation>(
    {"QCInterpolation", "Time",
     "Moves a number from one value to another, as older files do. \"inputInterpolation\" (0 to 12) sets the curve.",
     R"("slide": {"class": "QCInterpolation", "inputInterpolation": 12, "inputDuration": 2, "inputValue2": 100})"});

void Interpolation::setSerializedValue(const QVariant& value, const QString&) {
    inputInterpolation_ = unsigned(portValue<int>(value).value_or(0));
}

double Interpolation::position(double time, double duration, int repeat) {
    switch (repeat) {
    case 0: {
        const double held = time > duration ? duration : time;
        return held < 0 ? 0 : held;
    }
    case 1:
        return std::fmod(time, duration);
    case 2:
    case 3: {
        if (repeat == 3 && time > 2 * duration) return 0;
        const double position = std::fmod(time, 2 * duration);
        return position > duration ? 2 * duration - position : position;
    }
    default:
        return time;
    }
}

bool Interpolation::execute(const Execution& frame) {
    const double now = time(frame), duration = inputDuration;
    // Without a duration the end is reached at once, which for a mirrored way is its beginning.
    const bool isMirrored = inputRepeat == 2 || inputRepeat == 3, isAtEnd = now >= 0 && !isMirrored;
    const double phase = duration > 0 ? position(now, duration, inputRepeat) / duration : isAtEnd;
    const double part = FloatUtility::interpolateValue(float(phase), inputInterpolation_);
    outputValue = std::fma(part, inputValue2 - inputValue1, inputValue1);
    return true;
}

} // namespace vela
