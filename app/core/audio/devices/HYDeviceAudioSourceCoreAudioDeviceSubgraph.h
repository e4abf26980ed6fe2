#pragma once

#include "app/core/audio/devices/DeviceCapture.h"
#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/interfaces/AudioInputDevice.h"
#include "platform/threads/Published.h"

namespace vela {

// Plays channels of a sound device, in step with all others who hear that device. What the capture device pushes
// besides is ignored.
class HYDeviceAudioSourceCoreAudioDeviceSubgraph : public HYAudioInputSubgraph, public HYAudioDataProviderDelegate {
public:
    // Null when there is no sound device behind it, or it can't be opened.
    static Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph> create(HYAudioGraph& graph,
                                                                  const Ref<AudioInputDevice>& device);
    HYDeviceAudioSourceCoreAudioDeviceSubgraph(HYAudioGraph& graph, const Ref<AudioInputDevice>& device,
                                               const std::shared_ptr<DeviceCapture>& capture);

    AudioStatus mapChannels(const QList<int>& map) override;
    QList<int> channelMap() const override { return *map_.read(); }
    QString deviceIdentifier() const override { return deviceIdentifier_; }
    AudioStatus removeFromMasterGraph() override;
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef&) override {}

private:
    void start(HYAudioGraph& graph, AudioDeviceId id);
    // The engine's rendering thread.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);

    const Weak<AudioInputDevice> device_;
    const QString deviceIdentifier_;
    std::shared_ptr<DeviceCapture> capture_; // until it is removed
    Published<QList<int>> map_{std::make_unique<QList<int>>(QList<int>{0, 1})};
    SoundSeam seam_; // the device may be heard already when this begins
    std::vector<Token> observations_;
};

} // namespace vela
