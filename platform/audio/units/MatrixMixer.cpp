#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"
#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

namespace vela {

namespace {

constexpr uint32_t Buses = 128, Channels = 256;

enum Family { Master, InputVolumes, OutputVolumes, InputEnables, OutputEnables, Crosspoints };

using BusList = std::vector<AudioKernelSetup::Bus>;

uint32_t channelsOf(std::span<const AudioKernelSetup::Bus> buses) {
    uint32_t sum = 0;
    for (const auto& bus : buses) sum += bus.channels;
    return sum;
}

// A channel that is heard in an output.
struct Part {
    const float* samples;
    float gain;
};
// An input whose gain changes.
struct MovingPart {
    const float* samples;
    float gain, before;
};

VELA_VECTORIZED void mix(const Part* parts, uint32_t count, float* output, uint32_t frames) {
    uint32_t i = 0;
    for (; i + 4 <= count; i += 4) { // four at a time, so that the sum is fetched less often
        const float *a = parts[i].samples, *b = parts[i + 1].samples, *c = parts[i + 2].samples,
                    *d = parts[i + 3].samples;
        const float gainA = parts[i].gain, gainB = parts[i + 1].gain, gainC = parts[i + 2].gain,
                    gainD = parts[i + 3].gain;
        for (uint32_t f = 0; f < frames; ++f)
            output[f] += (gainA * a[f] + gainB * b[f]) + (gainC * c[f] + gainD * d[f]);
    }
    for (; i < count; ++i) {
        const auto [samples, gain] = parts[i];
        for (uint32_t f = 0; f < frames; ++f) output[f] += gain * samples[f];
    }
}

// Leads a gain to its new value, so that it does not click.
VELA_VECTORIZED void mixMoving(const MovingPart& part, float* output, uint32_t frames) {
    const float step = (part.gain - part.before) / float(frames);
    for (int f = 0; f < int(frames); ++f) output[f] += (part.before + step * float(f + 1)) * part.samples[f];
}

// Renders all inputs at the first request for a sample time, and mixes each output from them when it is asked for.
class MatrixMixerKernel : public AudioKernel {
public:
    explicit MatrixMixerKernel(const AudioKernelSetup& setup)
        : inputs_(setup.inputs),
          outputs_(setup.outputs),
          parameters_(setup.parameters, rangesOf(setup)),
          isSilent_(setup.inputs.size(), true),
          samples_(channelsOf(inputs_) * size_t(strideOf(setup.maximumFrames))) {}

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        if (!(render.time.flags & AudioTimeStamp::SampleTimeValid) || render.time.sampleTime != renderedTime_ ||
            render.frames > renderedFrames_)
            renderInputs(unit, render);
        bool isSilent = true;
        const uint32_t first = channelsOf(std::span(outputs_).first(render.bus));
        for (uint32_t i = 0; i < render.buffers.count; ++i) {
            collect(render.bus, first + i);
            std::memset(render.buffers[i].data, 0, render.buffers[i].byteSize);
            mix(parts_.data(), partCount_, render.buffers[i].samples(), render.frames);
            for (uint32_t part = 0; part < movingCount_; ++part)
                mixMoving(moving_[part], render.buffers[i].samples(), render.frames);
            isSilent = isSilent && partCount_ + movingCount_ == 0;
        }
        render.flags = isSilent ? uint32_t(AudioOutputIsSilence) : 0;
        return AudioOk;
    }

private:
    // Channels begin at different places of the processor's cache.
    static uint32_t strideOf(uint32_t frames) { return (frames + 15) / 16 * 16 + 16; }

    static std::vector<AudioParameterCopy::Range> rangesOf(const AudioKernelSetup& setup) {
        const auto& mixer = matrixMixerClass();
        std::vector<AudioParameterCopy::Range> ranges{{0, mixer.firstSlot(Crosspoints)}};
        for (uint32_t output = 0; output < channelsOf(setup.outputs); ++output)
            ranges.push_back({mixer.firstSlot(Crosspoints) + output * Channels, channelsOf(setup.inputs)});
        return ranges;
    }

    void renderInputs(const AudioRenderStep& unit, const AudioRender& render) {
        isMoving_ = parameters_.refresh() && hasBegun_;
        hasBegun_ = true;
        renderedTime_ = render.time.sampleTime;
        renderedFrames_ = render.frames;
        std::array<AudioBuffer, Channels> buffers;
        float* at = samples_.data();
        for (uint32_t bus = 0; bus < inputs_.size(); ++bus) {
            for (uint32_t i = 0; i < inputs_[bus].channels; ++i, at += strideOf(render.frames))
                buffers[i] = {1, render.frames * uint32_t(sizeof(float)), at};
            isSilent_[bus] = true;
            if (!unit.isConnected(bus) || !parameters_[slots_[InputEnables] + bus]) continue;
            AudioRender input{0, render.time, bus, render.frames, {inputs_[bus].channels, buffers.data()}};
            unit.pull(bus, input);
            isSilent_[bus] = input.flags & AudioOutputIsSilence;
        }
    }

    // Finds what is heard in an output channel.
    void collect(uint32_t bus, uint32_t output) {
        partCount_ = movingCount_ = 0;
        const size_t crosspoints = slots_[Crosspoints] + output * Channels, volumes = slots_[InputVolumes];
        const size_t master = slots_[Master], volume = slots_[OutputVolumes] + output;
        const bool isEnabled = parameters_[slots_[OutputEnables] + bus];
        const float all = isEnabled ? parameters_[master] * parameters_[volume] : 0;
        const float allBefore = isMoving_ && isEnabled ? parameters_.before(master) * parameters_.before(volume) : 0;
        if (!all && !allBefore) return;
        const uint32_t stride = strideOf(renderedFrames_);
        uint32_t channel = 0;
        for (uint32_t input = 0; input < inputs_.size(); ++input) {
            for (uint32_t i = 0; i < inputs_[input].channels; ++i, ++channel) {
                if (isSilent_[input]) continue;
                const float* samples = samples_.data() + size_t(channel) * stride;
                const float gain = all * parameters_[crosspoints + channel] * parameters_[volumes + channel];
                const float before = isMoving_ ? allBefore * parameters_.before(crosspoints + channel) *
                                                     parameters_.before(volumes + channel)
                                               : gain;
                if (gain != before)
                    moving_[movingCount_++] = {samples, gain, before};
                else if (gain)
                    parts_[partCount_++] = {samples, gain};
            }
        }
    }

    const BusList inputs_, outputs_;
    const std::array<size_t, 6> slots_ = [] {
        std::array<size_t, 6> slots;
        for (size_t i = 0; i < slots.size(); ++i) slots[i] = matrixMixerClass().firstSlot(i);
        return slots;
    }();
    AudioParameterCopy parameters_;
    double renderedTime_ = 0;
    uint32_t renderedFrames_ = 0;
    std::vector<char> isSilent_;               // by input bus
    std::vector<float> samples_;               // of all input channels, one after the other
    bool hasBegun_ = false, isMoving_ = false; // volumes have changed since the last render
    std::array<Part, Channels> parts_;         // of the output channel at hand
    std::array<MovingPart, Channels> moving_;
    uint32_t partCount_ = 0, movingCount_ = 0;
};

uint32_t placeOfMaster(uint32_t element) {
    return element == AudioMatrixMaster ? 0 : UINT32_MAX;
}

uint32_t placeOfCrosspoint(uint32_t element) {
    const uint32_t input = element >> 16, output = element & 0xFFFF;
    return input < Channels && output < Channels ? output * Channels + input : UINT32_MAX;
}

} // namespace

const AudioUnitClass& matrixMixerClass() {
    constexpr auto Global = AudioScope::Global, Input = AudioScope::Input, Output = AudioScope::Output;
    static const AudioUnitClass mixer{
        .kind = AudioUnitKind::MatrixMixer,
        .type = AudioUnitType::Mixer,
        .maximumInputs = Buses,
        .maximumOutputs = Buses,
        .parameters =
            {{{{AudioMixerVolume, Global, AudioMatrixMaster}, "master volume", "", 0, 1, 0}, 1, placeOfMaster},
             {{{AudioMixerVolume, Input}, "input volume", "", 0, 1, 0}, Channels},
             {{{AudioMixerVolume, Output}, "output volume", "", 0, 1, 0}, Channels},
             {{{AudioMixerEnable, Input}, "input enable", "", 0, 1, 1}, Buses},
             {{{AudioMixerEnable, Output}, "output enable", "", 0, 1, 1}, Buses},
             {{{AudioMixerVolume, Global}, "crosspoint volume", "", 0, 2, 0}, Channels * Channels, placeOfCrosspoint}},
        .makeKernel = [](const AudioKernelSetup& setup) -> std::unique_ptr<AudioKernel> {
            if (std::max(channelsOf(setup.inputs), channelsOf(setup.outputs)) > Channels) return nullptr;
            return std::make_unique<MatrixMixerKernel>(setup);
        }};
    return mixer;
}

} // namespace vela
