#include "audio/AudioRenderPlan.h"
#include "audio/AudioUnitClass.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vela {

namespace {

constexpr float LongestDelay = 2; // s

// Gives its input later. A changed time is faded over one render.
class DelayKernel : public AudioKernel {
public:
    explicit DelayKernel(const AudioKernelSetup& setup)
        : rate_(float(setup.outputs[0].sampleRate)), parameters_(setup.parameters) {
        size_t length = 1;
        while (length <= size_t(LongestDelay * rate_)) length *= 2;
        mask_ = length - 1;
        lines_.resize(setup.outputs[0].channels);
        for (auto& line : lines_) line.samples.resize(length);
    }

    AudioStatus render(const AudioRenderStep& unit, AudioRender& render) override {
        if (parameters_.refresh()) readParameters();
        const AudioStatus status = unit.pull(0, render);
        const bool isBypassed = parameters_.parameters().isBypassed;
        if (!hasBegun_) tap_ = nextTap_;
        hasBegun_ = true;
        for (uint32_t i = 0; i < render.buffers.count; ++i) {
            if (isBypassed || (tap_ == 0 && nextTap_ == 0 && smoothing_ == 1))
                record(lines_[i], render.buffers[i].samples(), render.frames);
            else
                process(lines_[i], render.buffers[i].samples(), render.frames);
        }
        written_ += render.frames;
        if (!isBypassed && nextTap_ > 0) render.flags = 0; // there is more to come
        tap_ = nextTap_;
        return status;
    }

private:
    struct Line {
        std::vector<float> samples;
        float smoothed = 0;
    };

    void readParameters() {
        wet_ = std::clamp(parameters_[AudioDelayWetDryMix] / 100, 0.0f, 1.0f);
        nextTap_ = size_t(std::lround(std::clamp(parameters_[AudioDelayTime], 0.0f, LongestDelay) * rate_));
        feedback_ = nextTap_ ? std::clamp(parameters_[AudioDelayFeedback] / 100, -0.99f, 0.99f) : 0;
        const float cutoff = parameters_[AudioDelayLowPassCutoff];
        smoothing_ = cutoff >= rate_ * 0.49f ? 1 : 1 - std::exp(-2 * std::numbers::pi_v<float> * cutoff / rate_);
    }

    void record(Line& line, const float* samples, uint32_t frames) const {
        for (uint32_t f = 0; f < frames; ++f) line.samples[(written_ + f) & mask_] = samples[f];
    }

    void process(Line& line, float* samples, uint32_t frames) const {
        for (uint32_t f = 0; f < frames; ++f) {
            const size_t now = written_ + f;
            line.samples[now & mask_] = samples[f];
            float late = line.samples[(now - nextTap_) & mask_];
            if (tap_ != nextTap_) {
                const float before = line.samples[(now - tap_) & mask_];
                late = before + (late - before) * float(f + 1) / float(frames);
            }
            if (smoothing_ != 1) late = line.smoothed += smoothing_ * (late - line.smoothed);
            line.samples[now & mask_] += feedback_ * late;
            samples[f] = wet_ == 1 ? late : samples[f] + wet_ * (late - samples[f]);
        }
    }

    const float rate_;
    AudioParameterCopy parameters_;
    std::vector<Line> lines_; // by channel
    size_t mask_ = 0, written_ = 0;
    size_t tap_ = 0, nextTap_ = 0; // frames, before and after this render
    bool hasBegun_ = false;
    float wet_ = 1, feedback_ = 0, smoothing_ = 1;
};

} // namespace

const AudioUnitClass& delayClass() {
    static const AudioUnitClass delay{
        .kind = AudioUnitKind::Delay,
        .type = AudioUnitType::Effect,
        .hasBypass = true,
        .parameters = {{{{AudioDelayWetDryMix}, "dry/wet mix", "%", 0, 100, 50}},
                       {{{AudioDelayTime}, "delay time", "s", 0, LongestDelay, 1}},
                       {{{AudioDelayFeedback}, "feedback", "%", -100, 100, 50}},
                       {{{AudioDelayLowPassCutoff}, "lowpass cutoff", "Hz", 10, 22050, 15000}}},
        .makeKernel = [](const AudioKernelSetup& setup) -> std::unique_ptr<AudioKernel> {
            return std::make_unique<DelayKernel>(setup);
        }};
    return delay;
}

} // namespace vela
