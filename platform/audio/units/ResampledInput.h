#pragma once

#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/units/Resampler.h"

namespace vela {

// Pulls an input bus that runs at another rate than the unit's output. Its time stamps count the frames of the input.
class ResampledInput {
public:
    ResampledInput(const AudioKernelSetup::Bus& input, double outputRate, uint32_t maximumFrames);
    AudioStatus pull(const AudioRenderStep& unit, uint32_t bus, double speed, AudioRender& render);

private:
    Resampler resampler_;
    const double inputRate_, nominal_;
    const uint32_t maximumFrames_;
    std::vector<AudioBuffer> buffers_;
    double inputTime_ = 0, expectedTime_ = 0;
    bool hasBegun_ = false;
};

} // namespace vela
