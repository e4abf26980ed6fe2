#pragma once

#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/interfaces/AudioInputDevice.h"
#include "platform/audio/AudioDeviceUnit.h"

namespace vela {

// Records a sound device directly, on its own thread, and plays it at the speed at which the device really runs. What
// the capture device pushes besides is ignored.
class HYDeviceAudioSourceCoreAudioDeviceSubgraph : public HYAudioInputSubgraph, public HYAudioDataProviderDelegate {
public:
    // Null when there is no sound device behind it, or it can't be opened.
    static Ref<HYDeviceAudioSourceCoreAudioDeviceSubgraph> create(HYAudioGraph& graph,
                                                                  const Ref<AudioInputDevice>& device);
    HYDeviceAudioSourceCoreAudioDeviceSubgraph(HYAudioGraph& graph, const Ref<AudioInputDevice>& device,
                                               const AudioDeviceInfo& info);
    ~HYDeviceAudioSourceCoreAudioDeviceSubgraph() override;

    AudioStatus mapChannels(const QList<int>& map) override;
    QList<int> channelMap() const override;
    QString deviceIdentifier() const override { return deviceIdentifier_; }
    AudioStatus removeFromMasterGraph() override;
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef&) override {}

private:
    AudioStatus open(const AudioDeviceInfo& info);
    void start();
    // The device's thread.
    AudioStatus deviceInputProc(const AudioTimeStamp& time, uint32_t frames);

    const std::shared_ptr<AudioDevices> devices_;
    const Weak<AudioInputDevice> device_;
    const QString deviceIdentifier_;
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    const std::shared_ptr<AudioDeviceUnit> unit_;
    const OwnedAudioBufferList recorded_;
    std::vector<Token> observations_;
    mutable std::mutex mapMutex_;
    QList<int> map_;

    int64_t actualFramesCounter_ = 0; // for the device's thread alone
};

} // namespace vela
