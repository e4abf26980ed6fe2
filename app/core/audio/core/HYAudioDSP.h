#pragma once

#include "platform/audio/AudioBufferList.h"

#include <span>

namespace vela {

// Plain sums over buffers. None allocates. The answers: 0, AudioBadArgument, or AudioUnsupportedLayout.
enum : AudioStatus { AudioUnsupportedLayout = -4 };

// Magnitudes at or below 0 count as this many decibels.
constexpr float AudioSilenceDecibels = -240;

// The loudest magnitude and the mean square of each channel, one buffer of planar floats for each. Either may be null.
AudioStatus HYAudioDSP_Measure(const AudioBufferList& list, uint32_t frames, uint32_t channels, float* peaks,
                               float* powers);
float HYAudioDSP_MagToDecibelWithLowerLimit(float magnitude, float lowerLimit);
// Adds the gain of a linear factor to each level.
void HYAudioDSP_DecibelsScaled(std::span<float> decibels, float factor);

// From one stereo buffer to two channels, and back. Nobody calls the first yet.
AudioStatus HYAudioDSP_Deinterleave(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames);
AudioStatus HYAudioDSP_Interleave(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames);

// Leads the sound from silence to full over all frames, or the other way. Both lists may be the same.
void HYAudioDSP_Fade(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames, bool fadesIn);
// Leads from what `before` has to what `to` has, over all frames.
void HYAudioDSP_CrossFade(const AudioBufferList& before, const AudioBufferList& to, uint32_t frames);
void HYAudioDSP_Scale(const AudioBufferList& from, const AudioBufferList& to, uint32_t frames, float gain);

} // namespace vela
