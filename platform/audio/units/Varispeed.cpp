#include "platform/audio/AudioUnitClass.h"
#include "platform/audio/units/ResampledInput.h"

namespace vela {

namespace {

class VarispeedKernel : public AudioKernel {
public:
    explicit VarispeedKernel(const AudioKernelSetup& setup)
        : parameters_(setup.parameters), input_(setup.inputs[0], setup.outputs[0].sampleRate, setup.maximumFrames) {}

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        parameters_.refresh();
        return input_.pull(unit, 0, parameters_[AudioVarispeedRate], render);
    }

private:
    AudioParameterCopy parameters_;
    ResampledInput input_;
};

} // namespace

const AudioUnitClass& varispeedClass() {
    static const AudioUnitClass varispeed{
        .kind = AudioUnitKind::Varispeed,
        .type = AudioUnitType::Converter,
        .parameters = {{{{AudioVarispeedRate}, "rate", "", 0.5f, 2, 1}}},
        .makeKernel = [](const AudioKernelSetup& setup) -> std::unique_ptr<AudioKernel> {
            return std::make_unique<VarispeedKernel>(setup);
        }};
    return varispeed;
}

} // namespace vela
