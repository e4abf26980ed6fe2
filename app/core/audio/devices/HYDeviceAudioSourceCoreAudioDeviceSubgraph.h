#pragma once

#include "app/core/audio/devices/DeviceSubgraph.h"

namespace vela {

// Plays channels of a sound device. What the capture device pushes besides is ignored.
class HYDeviceAudioSourceCoreAudioDeviceSubgraph : public DeviceSubgraph {
public:
    using DeviceSubgraph::DeviceSubgraph;
    // Null when there is no sound device behind it, or it can't be opened.
    static Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph> create(HYAudioGraph& graph,
                                                                  const Ref<AudioInputDevice>& device);
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef&) override {}

private:
    std::vector<Token> observations_;
};

} // namespace vela
