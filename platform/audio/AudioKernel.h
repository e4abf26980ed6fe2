#pragma once

#include "platform/audio/AudioParameters.h"

#include <vector>

namespace vela {

class AudioRenderStep;

// One request for sound on its way through the units.
struct AudioRender {
    uint32_t flags = 0; // AudioOutputIsSilence, once rendered
    AudioTimeStamp time;
    uint32_t bus = 0, frames = 0;
    AudioBufferList buffers; // planar floats, each of exactly `frames` frames
};

struct AudioKernelSetup {
    struct Bus {
        double sampleRate;
        uint32_t channels;
    };
    std::vector<Bus> inputs, outputs;
    uint32_t maximumFrames;
    std::shared_ptr<AudioParameters> parameters;
};

// What a unit is for the rendering thread: made when the unit is initialised, with all memory it will need.
class AudioKernel {
public:
    virtual ~AudioKernel() = default;
    // Fills the buffers, of which there are at most as many as the bus has channels. `unit` gives what feeds the unit.
    // After an answer other than 0 the buffers are silenced by who asked.
    virtual AudioStatus render(const AudioRenderStep& unit, AudioRender& render) = 0;
};

// Marks the render as silence and makes it so.
void silence(AudioRender& render);

} // namespace vela
