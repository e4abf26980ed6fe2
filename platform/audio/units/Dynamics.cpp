#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"
#include "platform/frames/Vectorized.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace vela {

namespace {

constexpr uint32_t BlockFrames = 32;   // the gain is worked out for each, and led from one to the next
constexpr double HoldTime = 0.01;      // s that a peak counts, so that low tones do not modulate themselves
constexpr float MasterGainStep = 0.2f; // dB a block: a gain that is switched on or moved is led there without a click

float decibels(float gain) {
    return 20 * std::log10(gain);
}
float gainOf(float decibels) {
    return std::pow(10.0f, decibels / 20);
}

VELA_VECTORIZED float peakOf(const float* samples, uint32_t frames) {
    int32_t peak = 0; // positive floats are ordered like their bits
    for (uint32_t f = 0; f < frames; ++f) {
        const int32_t size = std::bit_cast<int32_t>(samples[f]) & 0x7fffffff;
        peak = size > peak ? size : peak;
    }
    return std::bit_cast<float>(peak);
}

// Holds loud sound back and turns quiet sound down, all channels alike. While neither has anything to do, samples pass
// as they are.
class DynamicsKernel : public AudioKernel {
public:
    explicit DynamicsKernel(const AudioKernelSetup& setup)
        : rate_(float(setup.outputs[0].sampleRate)),
          parameters_(setup.parameters),
          peaks_(std::max<size_t>(1, size_t(HoldTime * rate_ / BlockFrames))) {}

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        if (parameters_.refresh()) readParameters();
        const AudioStatus status = unit.pull(0, render);
        if (status) return status;
        if (parameters_.parameters().isBypassed) {
            rest(render.buffers, render.frames);
            return AudioOk;
        }
        if (!std::exchange(hasBegun_, true)) masterGainNow_ = masterGain_;
        for (uint32_t start = 0; start < render.frames; start += BlockFrames)
            process(render.buffers, start, std::min(BlockFrames, render.frames - start));
        return AudioOk;
    }

private:
    void readParameters() {
        threshold_ = parameters_[AudioDynamicsThreshold];
        headRoom_ = std::max(0.1f, parameters_[AudioDynamicsHeadRoom]);
        ratio_ = std::max(1.0f, parameters_[AudioDynamicsExpansionRatio]);
        expansionThreshold_ = parameters_[AudioDynamicsExpansionThreshold];
        masterGain_ = std::clamp(parameters_[AudioDynamicsMasterGain], -40.0f, 40.0f);
        loud_ = gainOf(threshold_);
        quiet_ = gainOf(expansionThreshold_);
    }

    // How much of a change is done within some frames.
    float share(AudioDynamicsParameter time, uint32_t frames) const {
        const float seconds = parameters_[time];
        return seconds > 0 ? 1 - std::exp(-float(frames) / (rate_ * seconds)) : 1;
    }

    static void approach(float& value, float target, float share) {
        value += share * (target - value);
        if (std::abs(value - target) < 1e-4f) value = target;
    }

    void follow(float level, uint32_t frames) {
        if (level > loud_ || compression_ != 0) {
            const float over = std::max(0.0f, decibels(std::max(level, 1e-6f)) - threshold_);
            const float target = headRoom_ * (1 - std::exp(-over / headRoom_)) - over;
            const auto time = target < compression_ ? AudioDynamicsAttackTime : AudioDynamicsReleaseTime;
            approach(compression_, target, share(time, frames));
        }
        if (level == 0) { // nothing to turn down, and what follows begins unharmed
            expansion_ = 1;
        } else if (level < quiet_ || expansion_ != 1) {
            const float under = std::min(0.0f, decibels(level) - expansionThreshold_);
            const float target = gainOf(under * (ratio_ - 1));
            const auto time = target > expansion_ ? AudioDynamicsAttackTime : AudioDynamicsReleaseTime;
            approach(expansion_, target, share(time, frames));
        }
    }

    // Bypassed: gives up what it does to the sound, and begins anew when it is needed again.
    void rest(const AudioBufferList& buffers, uint32_t frames) {
        lead(buffers, 0, frames, 1);
        std::fill(peaks_.begin(), peaks_.end(), 0.0f);
        compression_ = masterGainNow_ = 0;
        expansion_ = 1;
        hasBegun_ = true;
    }

    void process(const AudioBufferList& buffers, uint32_t start, uint32_t frames) {
        float peak = 0;
        for (const auto& buffer : buffers) peak = std::max(peak, peakOf(buffer.samples() + start, frames));
        peaks_[nextPeak_++ % peaks_.size()] = peak;
        follow(*std::max_element(peaks_.begin(), peaks_.end()), frames);
        masterGainNow_ += std::clamp(masterGain_ - masterGainNow_, -MasterGainStep, MasterGainStep);
        const float gain = compression_ + masterGainNow_;
        lead(buffers, start, frames, gain == 0 ? expansion_ : gainOf(gain) * expansion_);
    }

    void lead(const AudioBufferList& buffers, uint32_t start, uint32_t frames, float gain) {
        const float before = std::exchange(gain_, gain);
        if (before == 1 && gain == 1) return;
        const float step = (gain - before) / float(frames);
        for (const auto& buffer : buffers) {
            float* samples = buffer.samples() + start;
            for (uint32_t f = 0; f < frames; ++f) samples[f] *= before + step * float(f + 1);
        }
    }

    const float rate_;
    AudioParameterCopy parameters_;
    float threshold_ = 0, headRoom_ = 1, ratio_ = 1, expansionThreshold_ = 0, masterGain_ = 0;
    float loud_ = 1, quiet_ = 0; // the thresholds as amplitudes
    std::vector<float> peaks_;   // of the last blocks
    size_t nextPeak_ = 0;
    bool hasBegun_ = false;
    float compression_ = 0, masterGainNow_ = 0; // dB
    float expansion_ = 1;
    float gain_ = 1; // at the end of the last block
};

} // namespace

const AudioUnitClass& dynamicsClass() {
    static const AudioUnitClass dynamics{
        .kind = AudioUnitKind::Dynamics,
        .type = AudioUnitType::Effect,
        .hasBypass = true,
        .parameters = {{{{AudioDynamicsThreshold}, "threshold", "dB", -40, 20, -20}},
                       {{{AudioDynamicsHeadRoom}, "head room", "dB", 0.1f, 40, 5}},
                       {{{AudioDynamicsExpansionRatio}, "expansion ratio", "", 1, 50, 2}},
                       {{{AudioDynamicsExpansionThreshold}, "expansion threshold", "dB", -120, 0, -100}},
                       {{{AudioDynamicsAttackTime}, "attack time", "s", 0.0001f, 0.2f, 0.05f}},
                       {{{AudioDynamicsReleaseTime}, "release time", "s", 0.01f, 3, 0.05f}},
                       {{{AudioDynamicsMasterGain}, "master gain", "dB", -40, 40, 0}}},
        .makeKernel = [](const AudioKernelSetup& setup) -> std::unique_ptr<AudioKernel> {
            return std::make_unique<DynamicsKernel>(setup);
        }};
    return dynamics;
}

} // namespace vela
