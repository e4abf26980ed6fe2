#include "app/core/audio/devices/HYDeviceAudioSourceCoreAudioDeviceSubgraph.h"

#include "app/core/audio/graph/HYAudioGraph.h"

namespace vela {

Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph>
HYDeviceAudioSourceCoreAudioDeviceSubgraph::create(HYAudioGraph& graph, const Ref<AudioInputDevice>& device) {
    const auto devices = AudioDevices::shared();
    const auto info = devices->deviceForUid(device->audioDeviceUid());
    if (!info || !info->inputChannels) return nullptr;
    devices->setBufferFrames(info->id, DeviceCapture::framesAt(info->sampleRate, graph.bufferFrameSize()));
    const auto capture = DeviceCapture::of(graph, *info);
    if (!capture) return nullptr;
    const auto subgraph = make<HYDeviceAudioSourceCoreAudioDeviceSubgraph>(graph, device, capture);
    // A device that returns goes on by itself, maybe as another, before anybody has noticed that it was gone.
    const auto follow = [weak = weakOf(subgraph.get()), devices = devices.get(), info = *info] {
        const auto now = devices->device(info.id);
        if (!now || (now->sampleRate == info.sampleRate && now->inputChannels == info.inputChannels)) return;
        if (const auto self = weak.lock()) self->requestReset();
    };
    for (auto property : {AudioDevices::SampleRate, AudioDevices::HasChanged, AudioDevices::IsAlive})
        subgraph->observations_.push_back(devices->observe(info->id, property, follow));
    follow(); // some change when they are opened
    return subgraph;
}

} // namespace vela
