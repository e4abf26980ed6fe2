#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"

namespace vela {

Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph>
HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(HYAudioGraph& graph, const Ref<AudioInputDevice>& device) {
    const auto info = AudioDevices::shared()->deviceForUid(device->audioDeviceUid());
    if (!info || !info->inputChannels) return nullptr;
    AudioDevices::shared()->setBufferFrames(info->id, graph.bufferFrameSize());
    const auto capture = DeviceCapture::of(graph, *info);
    if (!capture) return nullptr;
    const auto subgraph = make<HYDeviceAudioSourceCoreAudioDeviceSubgraph>(graph, device, capture);
    subgraph->start(graph, info->id);
    return subgraph;
}

// The capture keeps the sound, so there is nothing to store here.
HYDeviceAudioSourceCoreAudioDeviceSubgraph::HYDeviceAudioSourceCoreAudioDeviceSubgraph(
    HYAudioGraph& graph, const Ref<AudioInputDevice>& device, const std::shared_ptr<DeviceCapture>& capture)
    : HYAudioInputSubgraph(graph, {.safetyOffset = 0, .bufferBytes = 1}),
      device_(device),
      deviceIdentifier_(device->deviceIdentifier()),
      capture_(capture) {}

void HYDeviceAudioSourceCoreAudioDeviceSubgraph::start(HYAudioGraph& graph, AudioDeviceId id) {
    for (auto property : {AudioDevices::SampleRate, AudioDevices::HasChanged})
        observations_.push_back(AudioDevices::shared()->observe(id, property, [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->requestReset();
        }));
    if (const auto device = device_.lock()) device->addAudioDelegate(refOf(this)); // it is in use
    const auto play = [weak = weakOf(this)](uint32_t& flags, const AudioTimeStamp& time, uint32_t, uint32_t frames,
                                            const AudioBufferList& buffers) -> AudioStatus {
        const auto self = weak.lock();
        return self ? self->render(flags, time, frames, buffers) : AudioNoConnection;
    };
    logAudioError(graph.audioGraph()->unit(lastNode())->setInputCallback(0, play),
                  "Error occurred connecting an input to its device. Error code: %1");
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::removeFromMasterGraph() {
    observations_.clear();
    if (const auto device = device_.lock()) device->removeAudioDelegate(this);
    const AudioStatus status = HYAudioInputSubgraph::removeFromMasterGraph();
    capture_ = nullptr; // nothing renders it here any more
    return status;
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::mapChannels(const QList<int>& map) {
    if (map.size() < 2) {
        velaLog(LogAudio, 1, QStringLiteral("ERROR while mapping %1 channels.").arg(map.size()));
        return AudioOk;
    }
    map_.publish(std::make_unique<QList<int>>(map));
    velaLog(LogAudio, 3, QStringLiteral("Mapped %1 input channels.").arg(map.size()));
    return AudioOk;
}

AudioStatus HYDeviceAudioSourceCoreAudioDeviceSubgraph::render(uint32_t& flags, const AudioTimeStamp& time,
                                                               uint32_t frames, const AudioBufferList& buffers) {
    if (capture_->hasFailed()) requestReset();
    const AudioStatus status = capture_->render(*map_.read(), flags, time, frames, buffers);
    if (!status) seam_.fill(buffers, frames, frames);
    return status;
}

} // namespace vela
