#include "platform/audio/AudioRenderPlan.h"

#include "platform/threads/Realtime.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace vela {

void silence(AudioRender& render) {
    AudioBufferListMakeBuffersSilent(render.buffers);
    render.flags |= AudioOutputIsSilence;
}

AudioStatus AudioRenderStep::render(AudioRender& render) const {
    AudioStatus status = AudioOk;
    if (!kernel)
        status = AudioNotInitialized;
    else if (render.bus >= outputChannels.size())
        status = AudioInvalidElement;
    else if (render.frames > maximumFrames)
        status = AudioTooManyFrames;
    if (status) {
        silence(render);
        return status;
    }
    notify(AudioPreRender, render);
    render.flags = 0;
    const AudioBufferList all = render.buffers;
    const uint32_t own = outputChannels[render.bus];
    render.buffers.count = std::min(all.count, own);
    status = kernel->render(*this, render);
    render.buffers = all;
    if (status) silence(render);
    for (uint32_t i = own; !status && i < all.count; ++i) std::memcpy(all[i].data, all[i % own].data, all[i].byteSize);
    notify(AudioPostRender | render.flags, render);
    return status;
}

void AudioRenderStep::notify(uint32_t flags, const AudioRender& render) const {
    for (const auto& notification : notifications)
        (*notification)(flags, render.time, render.bus, render.frames, render.buffers);
}

bool AudioRenderStep::isConnected(uint32_t bus) const {
    return bus < inputs.size() && (inputs[bus].step || inputs[bus].unit || inputs[bus].callback);
}

AudioStatus AudioRenderStep::pull(uint32_t bus, AudioRender& render) const {
    AudioStatus status = AudioNoConnection;
    render.flags = 0;
    if (isConnected(bus)) {
        const Input& input = inputs[bus];
        if (input.step) {
            const uint32_t own = std::exchange(render.bus, input.bus);
            status = input.step->render(render);
            render.bus = own;
            return status;
        }
        if (input.unit) return input.unit->render(render.flags, render.time, input.bus, render.frames, render.buffers);
        status = (*input.callback)(render.flags, render.time, bus, render.frames, render.buffers);
    }
    if (status) {
        silence(render);
    } else if (!(render.flags & AudioOutputIsSilence)) {
        for (const auto& buffer : render.buffers) cleanSamples(buffer.samples(), render.frames);
    }
    return status;
}

const AudioRenderStep* AudioRenderPlan::find(int32_t node) const {
    const auto found = std::lower_bound(steps.begin(), steps.end(), node,
                                        [](const AudioRenderStep& step, int32_t wanted) { return step.node < wanted; });
    return found != steps.end() && found->node == node ? &*found : nullptr;
}

void AudioRewiring::publish() {
    const auto& units = network_.units;
    auto plan = std::make_unique<AudioRenderPlan>();
    plan->steps.resize(units.size());
    for (size_t i = 0; i < units.size(); ++i) plan->steps[i].node = units[i]->wiring_->node;
    for (size_t i = 0; i < units.size(); ++i) {
        const auto& wiring = *units[i]->wiring_;
        auto& step = plan->steps[i];
        step.kernel = wiring.kernel;
        step.maximumFrames = wiring.maximumFrames;
        step.notifications = wiring.notifications;
        for (const auto& bus : wiring.outputBuses) step.outputChannels.push_back(bus.format.channelsPerFrame);
        for (const auto& input : wiring.inputs)
            step.inputs.push_back({input.neighbour ? plan->find(input.neighbour->wiring_->node) : nullptr, input.unit,
                                   input.callback, input.bus});
    }
    const auto before = network_.plan.exchange(std::move(plan));
    lock_.unlock();
}

AudioStatus AudioRenderNetwork::render(int32_t node, AudioStatus missing, uint32_t& flags, const AudioTimeStamp& time,
                                       uint32_t bus, uint32_t frames, const AudioBufferList& buffers) const {
    RealtimeScope scope;
    std::array<AudioBuffer, 256> exact;
    if (!buffers.count || buffers.count > exact.size()) return AudioBadFormat;
    const auto bytes = frames * uint32_t(sizeof(float));
    for (uint32_t i = 0; i < buffers.count; ++i) {
        if (!buffers[i].data || buffers[i].channels != 1 || buffers[i].byteSize < bytes) return AudioBadArgument;
        exact[i] = {1, bytes, buffers[i].data};
    }
    AudioRender render{0, time, bus, frames, {buffers.count, exact.data()}};
    const auto current = plan.read();
    const AudioRenderStep* step = current->find(node);
    if (!step) silence(render);
    const AudioStatus status = step ? step->render(render) : missing;
    flags = (flags & ~AudioOutputIsSilence) | render.flags;
    return status;
}

} // namespace vela
