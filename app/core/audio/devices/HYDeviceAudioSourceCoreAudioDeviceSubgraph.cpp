#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"

#include "app/core/audio/graph/HYAudioGraph.h"

namespace vela {

Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph>
HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(HYAudioGraph& graph, const Ref<AudioInputDevice>& device) {
    const auto devices = AudioDevices::shared();
    const auto info = devices->deviceForUid(device->audioDeviceUid());
    if (!info || !info->inputChannels) return nullptr;
    devices->setBufferFrames(info->id, graph.bufferFrameSize());
    const auto capture = DeviceCapture::of(graph, *info);
    if (!capture) return nullptr;
    const auto subgraph = make<HYDeviceAudioSourceCoreAudioDeviceSubgraph>(graph, device, capture);
    for (auto property : {AudioDevices::SampleRate, AudioDevices::HasChanged})
        subgraph->observations_.push_back(devices->observe(info->id, property, [weak = weakOf(subgraph.get())] {
            if (const auto self = weak.lock()) self->requestReset();
        }));
    return subgraph;
}

} // namespace vela
