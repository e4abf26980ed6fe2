#pragma once

#include "app/core/audio/core/HYAudioErrorReporter.h"
#include "app/core/audio/core/HYAudioLevelsQueue.h"
#include "platform/audio/AudioUnit.h"

namespace vela {

// Measures what a unit renders, while it lives.
class UnitMeter {
public:
    UnitMeter(AudioUnit& unit, double sampleRate, uint32_t bufferFrames, const Ref<HYAudioErrorReporter>& reporter,
              uint64_t writer);

    // In dB; none before the first render. From any thread.
    std::optional<HYAudioLevels> levels() const { return state_->queue.audioLevelsWithIndex(0); }

private:
    struct State {
        State(double sampleRate, uint32_t bufferFrames) : meter(sampleRate, bufferFrames) {}
        HYAudioLevelsQueue queue{1};
        AudioLevelMeter meter;
    };
    std::shared_ptr<State> state_;
    Token notification_;
};

} // namespace vela
