#include "platform/composition/time/FloatUtility.h"

#include <cmath>

namespace vela {

static float curve(float x, unsigned type) {
    constexpr double pi = 3.141592653589793;
    const float before = x - 1;
    switch (type) {
    case 0:
        return x;
    case 1:
        return x * x;
    case 2:
        return float(1 - std::pow(double(1 - x), 2));
    case 3:
        return x < 0.5f ? 2 * x * x : (4 - 2 * x) * x - 1;
    case 4:
        return x * x * x;
    case 5:
        return float(std::pow(double(before), 3) + 1);
    case 6:
        return x < 0.5f ? 4 * x * x * x : float(before * std::pow(double(2 * x - 2), 2) + 1);
    case 7:
        return float(std::exp2(double(10 * before)));
    case 8:
        return float(1 - std::exp2(double(-10 * x)));
    case 9:
        return x < 0.5f ? float(std::exp2(double(20 * x - 10)) / 2) : float((2 - std::exp2(double(10 - 20 * x))) / 2);
    case 10:
        return float(std::sin(before * (pi / 2)) + 1);
    case 11:
        return float(std::sin(x * (pi / 2)));
    case 12:
        return float((1 - std::cos(pi * x)) / 2);
    default:
        return 0;
    }
}

float FloatUtility::interpolateValue(float x, unsigned type) {
    if (x <= 0) return 0;
    if (x >= 1) return 1;
    return curve(x, type);
}

float FloatUtility::clampValue(float value, float low, float high) {
    return std::fmin(std::fmax(value, low), high);
}

float FloatUtility::smoothStep(float edge0, float edge1, float x) {
    const float t = clampValue((x - edge0) / (edge1 - edge0), 0, 1);
    return t * t * (3 - 2 * t);
}

} // namespace vela
