#pragma once

#include "app/core/audio/devices/DeviceCapture.h"
#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/interfaces/AudioInputDevice.h"
#include "platform/threads/Published.h"

namespace vela {

// Plays channels of a capture device, in step with all others who hear that device. It takes what the device pushes.
// When the rate of that changes, the engine puts a new subgraph in place.
class DeviceSubgraph : public HYAudioInputSubgraph, public HYAudioDataProviderDelegate {
public:
    // Without a capture one is found, or made, for the first sound that comes.
    DeviceSubgraph(HYAudioGraph& graph, const Ref<AudioInputDevice>& device,
                   const std::shared_ptr<DeviceCapture>& capture = nullptr);

    AudioStatus mapChannels(const QList<int>& map) override;
    QList<int> channelMap() const override { return *map_.read(); }
    QString deviceIdentifier() const override { return deviceIdentifier_; }
    AudioStatus removeFromMasterGraph() override;
    // On the device's thread, one buffer at a time.
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider& provider, const SampleBufferRef& buffer) override;

protected:
    void setup() override;

private:
    using Capture = std::shared_ptr<DeviceCapture>;
    // The engine's rendering thread.
    AudioStatus render(uint32_t& flags, const AudioTimeStamp& time, uint32_t frames, const AudioBufferList& buffers);

    const Weak<AudioInputDevice> device_;
    const QString deviceIdentifier_;
    Published<Capture> capture_; // holds null until there is sound, and once it is removed
    Published<QList<int>> map_{std::make_unique<QList<int>>(QList<int>{0, 1})};
    SoundSeam seam_; // the device may be heard already when this begins
};

} // namespace vela
