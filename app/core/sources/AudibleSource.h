#pragma once

#include "app/core/interfaces/HYAudioDataProvider.h"
#include "app/core/interfaces/HYAudioSource.h"
#include "app/core/sources/HYSource.h"
#include "platform/frames/SampleBuffer.h"

namespace vela {

// A source with sound: it is heard at the volume of the loudest of its layers that is on air, times its own gain.
//
// A kind calls `connectToMixer` when it has sound and hands each buffer to `deliverAudio`. One that plays a device or
// delivers ahead of time overrides what HYAudioSource asks. Gain is saved, undone and set by remote control here.
class AudibleSource : public HYSource, public HYAudioSource, public HYAudioDataProvider {
public:
    explicit AudibleSource(const Ref<Show>& show);
    ~AudibleSource() override;
    void cleanup() override;

    // False for a kind that never has sound but shares a base with those that do; none of this class then applies.
    virtual bool isAudioSource() const { return true; }
    // Null unless the source is one.
    static Ref<AudibleSource> audioSourceOf(const Ref<RenderedSource>& source);
    bool hasAudio() const override { return isAudioSource(); }

    static constexpr double gainMax = 2;
    Property<double> gain{this, "gain", 1.0, &AudibleSource::updateVolume};
    // While it is off the gain is 1, and what it was waits in the storage.
    Property<bool> gainActive{this, "gainActive", true};
    Property<double> gainStorage{this, "gainStorage", 1.0};
    // Only read.
    Property<double> volume{this, "volume"};
    Property<bool> muted{this, "muted", true};
    Ref<HYAudioSubgraph> subgraph() const { return subgraph_().lock(); } // observed by its name
    Ref<HYAudioGraph> audioEngine() const;                               // the show's
    virtual QString sharesResourcesWithOtherSourcesTooltip() const { return {}; }

    // A layer, held weakly, begins or ends to play the source. On the main thread. The first answers whether the source
    // is heard now; layers that came before the source was connected are heard from then on.
    virtual bool unmuteLayer(const Ref<AudioLayer>& layer);
    virtual bool muteLayer(const Ref<AudioLayer>& layer);
    // After the live state of one of its layers changed.
    void updateVolume();
    double highestLiveLayerVolume() const;

    HYAudioMeterValues levelMeterAverage() const; // as it comes in
    HYAudioMeterValues levelMeterAverageForMasterMix() const;
    HYAudioMeterValues levelMeterAverageForMix(uint32_t mix) const;
    std::optional<HYAudioMeterValues> meterValues() const override;

    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    void updateWithAPIData(const QVariantMap& attributes) override;

    // For the engine.
    AudioState audioState() const final;
    QList<Ref<AudioLayer>> connectedLayers() const final { return layers_.all(); }
    void setSubgraph(const Ref<HYAudioSubgraph>& subgraph) override { subgraph_ = subgraph; }
    QString audioDescription() const override { return description(); }
    Ref<HYAudioDataProvider> audioDataProvider() const override;
    void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) override;
    void removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) override;

protected:
    void setup() override;
    // Connecting and disconnecting may be repeated. The engine holds a connected source, until `cleanup` at the latest.
    void connectToMixer();
    void disconnectFromMixer();
    // On the producer's thread.
    void deliverAudio(const SampleBufferRef& buffer);
    QList<Ref<HYAudioDataProviderDelegate>> audioDelegates() const { return audioDelegates_.all(); }

private:
    void gainActiveDidChange(bool isActive);
    void unmuteInMixer(HYAudioGraph& engine);
    Ref<AudibleSource> self() const;

    Property<Weak<HYAudioSubgraph>> subgraph_{this, "subgraph"};
    std::recursive_mutex mixerMutex_; // held around calls of the engine, which itself never needs it
    WeakList<AudioLayer> layers_;
    Token layerObservation_, gainObservation_;
    std::recursive_mutex deliveryMutex_;
    WeakList<HYAudioDataProviderDelegate> audioDelegates_;
};

} // namespace vela
