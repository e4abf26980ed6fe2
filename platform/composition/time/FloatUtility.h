#pragma once

namespace vela {

// Curves from 0 to 1, in single precision. The types of `interpolateValue`: 0 linear, then in, out, in and out of the
// quadratic (1 to 3), cubic (4 to 6), exponential (7 to 9) and sine curve (10 to 12).
class FloatUtility {
public:
    // 0 up to x = 0 and 1 from x = 1 on; between them 0 for other types.
    static float interpolateValue(float x, unsigned type);
    // Where one operand is not a number, the other one is taken.
    static float clampValue(float value, float low, float high);
    // 0 before the first edge, 1 after the second, with a soft way between.
    static float smoothStep(float edge0, float edge1, float x);
};

} // namespace vela
