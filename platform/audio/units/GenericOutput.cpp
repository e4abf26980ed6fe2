#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"

namespace vela {

namespace {

// The end of a chain that somebody pulls by hand.
class GenericOutputKernel : public AudioKernel {
public:
    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override { return unit.pull(0, render); }
};

} // namespace

const AudioUnitClass& genericOutputClass() {
    static const AudioUnitClass output{.kind = AudioUnitKind::GenericOutput,
                                       .type = AudioUnitType::Output,
                                       .makeKernel = [](const AudioKernelSetup&) -> std::unique_ptr<AudioKernel> {
                                           return std::make_unique<GenericOutputKernel>();
                                       }};
    return output;
}

} // namespace vela
