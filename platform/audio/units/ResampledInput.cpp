#include "platform/audio/units/ResampledInput.h"

#include <algorithm>

namespace vela {

ResampledInput::ResampledInput(const AudioKernelSetup::Bus& input, double outputRate, uint32_t maximumFrames)
    : resampler_(input.channels, input.sampleRate, outputRate, maximumFrames),
      inputRate_(input.sampleRate),
      nominal_(input.sampleRate / outputRate),
      maximumFrames_(maximumFrames),
      buffers_(input.channels) {}

AudioStatus ResampledInput::pull(const AudioRenderStep& unit, uint32_t bus, double speed, AudioRender& render) {
    if (!hasBegun_) inputTime_ = expectedTime_ = render.time.sampleTime;
    hasBegun_ = true;
    inputTime_ += (render.time.sampleTime - expectedTime_) * nominal_; // time that nobody rendered
    expectedTime_ = render.time.sampleTime + render.frames;

    const uint32_t wanted = resampler_.begin(render.frames, speed);
    const auto channels = std::min(render.buffers.count, uint32_t(buffers_.size()));
    AudioRender input = render;
    AudioStatus status = AudioOk;
    bool isSilent = true;
    for (uint32_t done = 0; done < wanted && !status; done += input.frames) {
        input.frames = std::min(wanted - done, maximumFrames_);
        input.time.sampleTime = inputTime_ + done;
        input.time.hostTime = render.time.hostTime + uint64_t(done / inputRate_ * 1e9);
        for (uint32_t i = 0; i < channels; ++i)
            buffers_[i] = {1, input.frames * uint32_t(sizeof(float)), resampler_.input(i) + done};
        input.buffers = {channels, buffers_.data()};
        status = unit.pull(bus, input);
        isSilent = isSilent && input.flags & AudioOutputIsSilence;
    }
    inputTime_ += wanted;
    render.buffers.count = channels;
    render.flags = resampler_.finish(render.buffers, isSilent) ? uint32_t(AudioOutputIsSilence) : 0;
    return status;
}

} // namespace vela
