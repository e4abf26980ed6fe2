#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"

#include <algorithm>
#include <cstring>

namespace vela {

namespace {

constexpr uint32_t Buses = 64;

enum Family { InputVolumes, OutputVolume };

// Adds up its inputs, each at its volume. Volumes can be ramped within a render.
class StereoMixerKernel : public AudioKernel {
public:
    explicit StereoMixerKernel(const AudioKernelSetup& setup)
        : channels_(setup.outputs[0].channels),
          busCount_(uint32_t(setup.inputs.size())),
          parameters_(setup.parameters),
          gains_(setup.maximumFrames),
          samples_(size_t(channels_) * setup.maximumFrames),
          buffers_(channels_) {}

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        parameters_.refresh();
        const AudioBufferList output = render.buffers;
        AudioBufferListMakeBuffersSilent(output);
        bool isSilent = true;
        for (uint32_t bus = 0; bus < busCount_; ++bus) {
            const size_t slot = firstVolume_ + bus;
            const bool isEven = !ramp(slot, render.frames);
            if (!unit.isConnected(bus)) continue;
            for (uint32_t i = 0; i < output.count; ++i)
                buffers_[i] = {1, output[i].byteSize, samples_.data() + size_t(i) * render.frames};
            AudioRender input{0, render.time, bus, render.frames, {output.count, buffers_.data()}};
            if (unit.pull(bus, input) || input.flags & AudioOutputIsSilence) continue;
            isSilent = false;
            const float volume = parameters_[slot];
            for (uint32_t i = 0; i < output.count; ++i) {
                const float* from = buffers_[i].samples();
                float* to = output[i].samples();
                if (isEven)
                    for (uint32_t f = 0; f < render.frames; ++f) to[f] += volume * from[f];
                else
                    for (uint32_t f = 0; f < render.frames; ++f) to[f] += gains_[f] * from[f];
            }
        }
        parameters_.parameters().clearEvents();
        const float master = parameters_[outputVolume_];
        for (const auto& buffer : output)
            for (uint32_t f = 0; master != 1 && f < render.frames; ++f) buffer.samples()[f] *= master;
        render.flags = isSilent ? uint32_t(AudioOutputIsSilence) : 0;
        return AudioOk;
    }

private:
    // Works out the gains of a render in which the volume changes; false when it does not.
    bool ramp(size_t slot, uint32_t frames) {
        bool isRamped = false;
        for (const auto& event : parameters_.parameters()) {
            const auto found = stereoMixerClass().find(event.parameter);
            if (!found || found->slot != slot || event.startOffset >= frames) continue;
            if (!isRamped) std::fill_n(gains_.begin(), frames, parameters_[slot]);
            isRamped = true;
            const uint32_t end =
                event.type == AudioParameterEvent::Ramped
                    ? uint32_t(std::min<uint64_t>(uint64_t(event.startOffset) + event.duration, frames))
                    : event.startOffset;
            for (uint32_t f = event.startOffset; f < end; ++f)
                gains_[f] = event.startValue +
                            (event.endValue - event.startValue) * float(f - event.startOffset) / float(event.duration);
            std::fill(gains_.begin() + end, gains_.begin() + frames, event.endValue);
            parameters_.set(slot, event.endValue);
        }
        return isRamped;
    }

    const uint32_t channels_, busCount_;
    const size_t firstVolume_ = stereoMixerClass().firstSlot(InputVolumes);
    const size_t outputVolume_ = stereoMixerClass().firstSlot(OutputVolume);
    AudioParameterCopy parameters_;
    std::vector<float> gains_, samples_;
    std::vector<AudioBuffer> buffers_;
};

} // namespace

const AudioUnitClass& stereoMixerClass() {
    static const AudioUnitClass mixer{
        .kind = AudioUnitKind::StereoMixer,
        .type = AudioUnitType::Mixer,
        .inputs = 8,
        .maximumInputs = Buses,
        .parameters = {{{{AudioMixerVolume, AudioScope::Input}, "input volume", "", 0, 1, 1, true}, Buses},
                       {{{AudioMixerVolume, AudioScope::Output}, "output volume", "", 0, 1, 1}}},
        .makeKernel = [](const AudioKernelSetup& setup) -> std::unique_ptr<AudioKernel> {
            return std::make_unique<StereoMixerKernel>(setup);
        }};
    return mixer;
}

} // namespace vela
