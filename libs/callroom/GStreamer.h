#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Result.h"
#include "platform/vendors/gstreamer/GstPtr.h"

// What the call room needs of GStreamer beside its elements.

namespace vela {

// Starts GStreamer when it is first needed, which may take seconds. The error names what is not installed.
Result<void> startGStreamer();

// The handler runs on any thread, with null when there is no reply.
GstPtr<GstPromise> promiseFor(std::function<void(const GstStructure* reply)> handler);

// The picture is BGRA, the sound interleaved floats.
GstPtr<GstSample> sampleOfPicture(const PixelBufferRef& picture, GstClockTime time);
GstPtr<GstSample> sampleOfSound(const SampleBuffer& sound, GstClockTime time);
// Copies of NV12, and of interleaved stereo floats at `callSampleRate`. Null for anything else.
PixelBufferRef pictureOfSample(GstSample* sample);
std::shared_ptr<SampleBuffer> soundOfSample(GstSample* sample, MediaTime time);

constexpr int callSampleRate = 48000;

} // namespace vela
