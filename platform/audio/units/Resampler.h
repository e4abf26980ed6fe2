#pragma once

#include "platform/audio/AudioBufferList.h"

#include <memory>
#include <vector>

namespace vela {

// Reads planar sound at another rate. Output frame k shows the input at k times the speed, exactly and without delay:
// the few frames that the filter looks ahead are asked for once. Sound of the same rate is copied at speed 1. When it
// had another one before, the speed is a hair off for a moment more, until frames fall on frames.
// Passes 20 kHz of 44.1 kHz sound. What it adds lies below -100 dB or above 20 kHz.
class Resampler {
public:
    // `maximumFrames` of output a time, at up to twice the nominal speed.
    Resampler(uint32_t channels, double inputRate, double outputRate, uint32_t maximumFrames);
    ~Resampler();

    // How many input frames the next `frames` output frames take, at `speed` times the nominal one (0.5 to 2).
    uint32_t begin(uint32_t frames, double speed);
    // Where they go.
    float* input(uint32_t channel) { return channels_[channel].data() + filled_; }
    // Once they are there; `isSilent` when all of them are 0. Answers whether the output is, which then cost nothing.
    bool finish(const AudioBufferList& output, bool isSilent);

private:
    struct Filter;
    static std::shared_ptr<const Filter> filterFor(double inputRate, double outputRate);
    void copy(const AudioBufferList& output) const;
    void filter(const AudioBufferList& output) const;

    const double nominal_; // input frames for each output frame
    const std::shared_ptr<const Filter> filter_;
    std::vector<std::vector<float>> channels_; // what is still needed, and the new frames behind it
    uint32_t filled_, soundEnd_ = 0;           // frames in there, and those up to the last that may not be silent
    double position_;                          // of the next output frame in there
    uint32_t frames_ = 0, wanted_ = 0;
    double step_ = 1; // exactly 1: the frames are copied
};

} // namespace vela
