#pragma once

#include "platform/audio/AudioBufferList.h"

#include <memory>
#include <vector>

namespace vela {

// Reads planar sound at another rate. Output frame k shows the input at k times the speed, exactly and without delay:
// the few frames that the filter looks ahead are asked for once. As long as the speed has always been 1 it copies.
// Passes 20 kHz of 44.1 kHz sound, and keeps images and aliases of it below -100 dB.
class Resampler {
public:
    // `maximumFrames` of output a time, at up to twice the nominal speed.
    Resampler(uint32_t channels, double inputRate, double outputRate, uint32_t maximumFrames);
    ~Resampler();

    // How many input frames the next `frames` output frames take, at `speed` times the nominal one (0.5 to 2).
    uint32_t begin(uint32_t frames, double speed);
    // Where they go. Null when they are to be put into the output itself, as they are.
    float* input(uint32_t channel);
    bool copies() const { return copies_; }
    // Once they are there.
    void finish(const AudioBufferList& output);

private:
    struct Filter;
    static std::shared_ptr<const Filter> filterFor(double inputRate, double outputRate);
    void keepHistory(const AudioBufferList& output);

    const double nominal_; // input frames for each output frame
    const std::shared_ptr<const Filter> filter_;
    std::vector<std::vector<float>> channels_; // what is still needed, and the new frames behind it
    uint32_t filled_;
    double position_; // of the next output frame in there
    uint32_t frames_ = 0, wanted_ = 0;
    double step_ = 1;
    bool copies_ = false;
};

} // namespace vela
