#pragma once

#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/interfaces/HYAudioDataProvider.h"
#include "platform/audio/AudioConverter.h"

namespace vela {

// Plays the buffers that a source or a device pushes. Two of their channels are heard. The provider must keep its
// format's rate; when that changes, the engine puts a new subgraph in place. Stamped sound comes ahead of time.
class HYDeviceAudioSourceGenericSubgraph : public HYAudioInputSubgraph, public HYAudioDataProviderDelegate {
public:
    HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider,
                                       const QString& deviceIdentifier = {});
    static Ref<HYDeviceAudioSourceGenericSubgraph> forStampedSound(HYAudioGraph& graph,
                                                                   const Ref<HYAudioDataProvider>& provider);

    // On the provider's thread, one buffer at a time.
    void providerDidOutputAudioSampleBuffer(HYAudioDataProvider& provider, const SampleBufferRef& buffer) override;

    // Takes exactly two channels. Those that the input lacks are silent.
    AudioStatus mapChannels(const QList<int>& map) override;
    QList<int> channelMap() const override;
    QString deviceIdentifier() const override { return deviceIdentifier_; }
    AudioStatus removeFromMasterGraph() override;

    uint32_t availablePrefetchAudioSampleSize() const override;
    uint32_t prefetchedAudioSamples() const override;
    // Positive infinity while nothing is played, zero before the first sound of all.
    MediaTime currentPlaybackTimeWithSampleReferenceCount(int64_t count) const override;

    int64_t framesStored() const { return framesStored_; }

protected:
    HYDeviceAudioSourceGenericSubgraph(HYAudioGraph& graph, const Ref<HYAudioDataProvider>& provider,
                                       const QString& deviceIdentifier, const Kind& kind,
                                       const HYDeviceAudioSourceGenericSubgraph* before = nullptr);
    void setup() override;

private:
    bool adoptSampleRate(double rate);
    bool prepareConverter(const AudioStreamDescription& format);
    bool convert(const SampleBuffer& buffer);
    void store(const AudioBufferList& list, uint32_t frames, const MediaTime& due);

    const Weak<HYAudioDataProvider> provider_;
    const QString deviceIdentifier_;
    mutable std::mutex mapMutex_;
    QList<int> map_{0, 1};

    // The provider's thread alone.
    std::unique_ptr<AudioConverter> converter_;
    AudioStreamDescription lastFormat_;
    uint32_t lastFrames_ = 0;
    OwnedAudioBufferList converted_;
    int failures_ = 0; // in a row

    std::atomic<bool> mapChanged_{false};
    std::atomic<double> inputSampleRate_{0}; // 0 until the mixer knows it
    std::atomic<int64_t> framesStored_{0};
};

} // namespace vela
