#pragma once

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <cstdint>

namespace vela {

// A colour that is not multiplied by its alpha, 0 to 1.
struct StraightColor {
    float red, green, blue, alpha;
};

constexpr float redShare = 0.2126f, greenShare = 0.7152f, blueShare = 0.0722f; // of the brightness
inline float brightness(const StraightColor& c) {
    return redShare * c.red + greenShare * c.green + blueShare * c.blue;
}

inline float unit(float value) {
    return std::min(std::max(value, 0.f), 1.f);
}
// 0 up to `from`, 1 beyond `to`, soft in between.
inline float softStep(float from, float to, float value) {
    float t = unit((value - from) / std::max(to - from, 1e-4f));
    return t * t * (3 - 2 * t);
}

// Calls `change` for the colour of each pixel and stores what it answers. Made to be called from VELA_VECTORIZED
// functions with a `change` free of branches, so that the compiler handles many pixels at once.
template <typename Change>
inline __attribute__((always_inline)) void changeColors(uint32_t* pixels, int count, Change change) {
    for (int i = 0; i < count; ++i) {
        uint32_t pixel = pixels[i];
        float alpha = float(pixel >> 24);
        float straight = 1 / std::max(alpha, 1.f);
        StraightColor c = change(StraightColor{float(pixel >> 16 & 255) * straight, float(pixel >> 8 & 255) * straight,
                                               float(pixel & 255) * straight, alpha / 255});
        float scale = unit(c.alpha) * 255;
        uint32_t red = uint32_t(int(unit(c.red) * scale + 0.5f)), green = uint32_t(int(unit(c.green) * scale + 0.5f));
        uint32_t blue = uint32_t(int(unit(c.blue) * scale + 0.5f));
        pixels[i] = uint32_t(int(scale + 0.5f)) << 24 | red << 16 | green << 8 | blue;
    }
}

} // namespace vela
