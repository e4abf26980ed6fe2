#include "app/core/audio/inputs/UnitMeter.h"

#include "platform/threads/HostClock.h"

namespace vela {

UnitMeter::UnitMeter(AudioUnit& unit, double sampleRate, uint32_t bufferFrames,
                     const Ref<HYAudioErrorReporter>& reporter, uint64_t writer)
    : state_(std::make_shared<State>(sampleRate, bufferFrames)) {
    notification_ = unit.addRenderNotification(
        [state = state_, reporter, writer](uint32_t flags, const auto&, uint32_t, uint32_t frames, const auto& list) {
            if (flags & AudioPreRender) return;
            const auto levels = state->queue.acquireWriteLevels();
            const AudioStatus status = state->meter.measure(list, frames, hostTime(), levels[0]);
            if (status) reporter->report(writer, AudioOperation::CalculateLevels, status);
            state->queue.releaseWriteLevels();
        });
}

} // namespace vela
