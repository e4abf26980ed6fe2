#pragma once

#include "platform/frames/AudioFormat.h"

#include <cstddef>

namespace vela {

// Bytes that one sample of one channel takes, padding included; 0 for formats that no sound of ours has.
int pcmSampleBytes(const AudioStreamDescription& format);

// Turns `count` samples of that format, `step` bytes apart, into floats from -1 to 1, and back; integers are rounded
// and clipped. Neither allocates.
void readPcm(const AudioStreamDescription& format, const uint8_t* from, size_t step, float* to, size_t count);
void writePcm(const AudioStreamDescription& format, const float* from, uint8_t* to, size_t step, size_t count);

} // namespace vela
