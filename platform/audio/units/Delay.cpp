#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vela {

namespace {

constexpr float LongestDelay = 2; // s

// Gives its input later. What is changed is faded over one render; what was heard before a first delay is not kept.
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
        const float nextWet = isBypassed ? 0 : wet_;
        if (!hasBegun_) {
            tap_ = nextTap_;
            heardWet_ = nextWet;
        }
        const bool isIdle = tap_ == 0 && nextTap_ == 0 && smoothing_ == 1;
        beginsMidway_ = hasBegun_ && recorded_ == 0;
        hasBegun_ = true;
        for (uint32_t i = 0; i < render.buffers.count && !isIdle; ++i) {
            if (isBypassed && heardWet_ == 0)
                record(lines_[i], render.buffers[i].samples(), render.frames);
            else
                process(lines_[i], render.buffers[i].samples(), render.frames, nextWet);
        }
        written_ += render.frames;
        recorded_ = isIdle ? 0 : recorded_ + render.frames;
        if ((nextWet > 0 || heardWet_ > 0) && nextTap_ > 0) render.flags = 0; // there is more to come
        tap_ = nextTap_;
        heardWet_ = nextWet;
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

    // What is recorded from the midst of sound on begins softly.
    float recordedSample(float sample, uint32_t frame, uint32_t frames) const {
        return beginsMidway_ ? sample * float(frame + 1) / float(frames) : sample;
    }

    void record(Line& line, const float* samples, uint32_t frames) const {
        for (uint32_t f = 0; f < frames; ++f)
            line.samples[(written_ + f) & mask_] = recordedSample(samples[f], f, frames);
    }

    float sampleBefore(const Line& line, size_t tap, uint32_t frame, float now) const {
        if (tap == 0) return now;
        return tap <= recorded_ + frame ? line.samples[(written_ + frame - tap) & mask_] : 0;
    }

    void process(Line& line, float* samples, uint32_t frames, float nextWet) const {
        for (uint32_t f = 0; f < frames; ++f) {
            const size_t now = (written_ + f) & mask_;
            float late = sampleBefore(line, nextTap_, f, samples[f]);
            if (tap_ != nextTap_) {
                const float before = sampleBefore(line, tap_, f, samples[f]);
                late = before + (late - before) * float(f + 1) / float(frames);
            }
            if (smoothing_ != 1) late = line.smoothed += smoothing_ * (late - line.smoothed);
            line.samples[now] = recordedSample(samples[f], f, frames) + feedback_ * late;
            const float wet = heardWet_ + (nextWet - heardWet_) * float(f + 1) / float(frames);
            samples[f] = wet == 1 ? late : samples[f] + wet * (late - samples[f]);
        }
    }

    const float rate_;
    AudioParameterCopy parameters_;
    std::vector<Line> lines_; // by channel
    size_t mask_ = 0, written_ = 0;
    size_t recorded_ = 0;          // of the frames written; without a delay none are, which saves the memory's time
    bool beginsMidway_ = false;    // recording does, with this render
    size_t tap_ = 0, nextTap_ = 0; // frames, before and after this render
    bool hasBegun_ = false;
    float wet_ = 1, feedback_ = 0, smoothing_ = 1;
    float heardWet_ = 1; // before this render; none while bypassed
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
