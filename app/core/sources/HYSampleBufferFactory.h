#pragma once

#include "platform/frames/SampleBuffer.h"

#include <functional>

namespace vela {

// Makes sound buffers of interleaved 32-bit floats. Null without channels, frames or a rate. Any thread.
struct HYSampleBufferFactory {
    // `provideSample` is asked for each sample of each channel, in the order in which they lie. The time is 0.
    static std::shared_ptr<SampleBuffer> createAudioSampleBuffer(int channelCount, int framesCount, double sampleRate,
                                                                 const std::function<float(int32_t)>& provideSample);
    // From `sampleCount` interleaved signed 16-bit values, counted over all channels. Null when `data` has fewer.
    static std::shared_ptr<SampleBuffer> convertAudioDataValuesToFloatFor(QByteArrayView data,
                                                                          const MediaTime& presentationTimeStamp,
                                                                          int channelCount, int sampleCount,
                                                                          double sampleRate); // only tests call it
};

} // namespace vela
