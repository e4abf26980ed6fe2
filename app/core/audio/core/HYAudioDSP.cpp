#include "app/core/audio/core/HYAudioDSP.h"

#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace vela {

namespace {

struct Measures {
    float peak, squares;
};

VELA_VECTORIZED Measures measure(const float* samples, uint32_t frames) {
    int32_t peak = 0; // positive floats are ordered like their bits
    float squares = 0;
    for (uint32_t f = 0; f < frames; ++f) {
        const int32_t size = std::bit_cast<int32_t>(samples[f]) & 0x7fffffff;
        peak = size > peak ? size : peak;
        squares += samples[f] * samples[f];
    }
    return {std::bit_cast<float>(peak), squares};
}

VELA_VECTORIZED void ramp(const float* from, float* to, uint32_t frames, float start, float step) {
    for (uint32_t f = 0; f < frames; ++f) to[f] = from[f] * (start + step * float(int(f)));
}

VELA_VECTORIZED void crossFade(const float* before, float* to, uint32_t frames) {
    for (uint32_t f = 0; f < frames; ++f)
        to[f] = before[f] + (to[f] - before[f]) * (float(int(f)) / float(int(frames)));
}

VELA_VECTORIZED void interleave(const float* left, const float* right, float* to, uint32_t frames) {
    for (uint32_t f = 0; f < frames; ++f) {
        to[2 * f] = left[f];
        to[2 * f + 1] = right[f];
    }
}

} // namespace

AudioStatus HYAudioDSP_Measure(const AudioBufferList& list, uint32_t frames, uint32_t channels, float* peaks,
                               float* powers) {
    if (list.count < channels) return AudioBadArgument;
    for (uint32_t i = 0; i < channels; ++i) {
        if (!list[i].data) return AudioBadArgument;
        if (list[i].channels != 1) return AudioUnsupportedLayout;
        const auto [peak, squares] = measure(list[i].samples(), frames);
        if (peaks) peaks[i] = peak;
        if (powers) powers[i] = frames ? squares / float(frames) : 0;
    }
    return AudioOk;
}

float HYAudioDSP_MagToDecibelWithLowerLimit(float magnitude, float lowerLimit) {
    return magnitude > 0 ? 20 * std::log10(magnitude) : lowerLimit;
}

void HYAudioDSP_DecibelsScaled(std::span<float> decibels, float factor) {
    const float gain = 20 * std::log10(factor);
    for (float& level : decibels) level += gain;
}

AudioStatus HYAudioDSP_Deinterleave(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames) {
    if (from.count < 1 || from[0].channels != 2 || to.count != 2) return AudioBadArgument;
    const float* samples = from[0].samples();
    float *left = to[0].samples(), *right = to[1].samples();
    for (uint32_t f = 0; f < frames; ++f) {
        left[f] = samples[2 * f];
        right[f] = samples[2 * f + 1];
    }
    return AudioOk;
}

AudioStatus HYAudioDSP_Interleave(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames) {
    if (from.count != 2 || to.count < 1 || to[0].channels != 2) return AudioBadArgument;
    interleave(from[0].samples(), from[1].samples(), to[0].samples(), frames);
    return AudioOk;
}

void HYAudioDSP_Fade(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames, bool fadesIn) {
    const float step = frames ? 1 / float(frames) : 0;
    for (uint32_t i = 0; i < from.count; ++i)
        ramp(from[i].samples(), to[i].samples(), frames, fadesIn ? 0 : 1, fadesIn ? step : -step);
}

void HYAudioDSP_CrossFade(const AudioBufferList& before, const AudioBufferList& to, uint32_t frames) {
    for (uint32_t i = 0; i < std::min(before.count, to.count); ++i)
        crossFade(before[i].samples(), to[i].samples(), frames);
}

void HYAudioDSP_Scale(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames, float gain) {
    for (uint32_t i = 0; i < from.count; ++i) ramp(from[i].samples(), to[i].samples(), frames, gain, 0);
}

} // namespace vela
