#pragma once

#include "app/core/interfaces/HYAudioDataProvider.h"
#include "app/core/interfaces/HYAudioSource.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/calls/PartnerCall.h"

namespace vela {

class NMAudioPlayer;

class HYWebRTCOutputSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;

    Property<QString> callID{this, "callID", {}, &HYWebRTCOutputSettings::admitID}; // as that of HYWebRTCSource
    Property<Ref<PartnerCall>> call{this, "call"};            // only read; null while the output is in no show
    Property<QString> audioDeviceUID{this, "audioDeviceUID"}; // on which the host hears the partner; empty: default
    Property<double> audioDeviceVolume{this, "audioDeviceVolume", 1.0};

    bool ready() const override;
    QString summary() const override;
    QList<Reach> reaches() const override { return {PartnerCall::reachOf(callID)}; }
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    const Fields& fields() const override;

private:
    QString admitID(QString typed) { return CallProtocol::callIDIn(typed); }
};

// Lets a partner watch the program in a browser, and talk to the host. It runs from its start, also while nobody calls.
// The partner's voice enters the audio engine, but no layer plays it: it is not on air, and never comes back as an
// echo.
class HYWebRTCOutputDestination : public HYWriterOutputDestination, public HYAudioSource, public HYAudioDataProvider {
public:
    explicit HYWebRTCOutputDestination(const Ref<HYOutputDestinationContext>& context);

    Ref<HYWebRTCOutputSettings> callSettings() const;
    QVariantMap dictionaryForDuplicate() const override;
    void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) override;

    // For the host. The picture is the latest, null without a partner, and changes on another thread.
    Property<PixelBufferRef> partnerPicture{this, "partnerPicture"};
    const Ref<NMAudioPlayer> audioPlayer;

    // For the audio engine.
    AudioState audioState() const override { return {uuid()}; }
    QList<Ref<AudioLayer>> connectedLayers() const override { return {}; }
    void setSubgraph(const Ref<HYAudioSubgraph>& subgraph) override { subgraph_ = subgraph; }
    QString audioDescription() const override { return "webRTC output destination " + description(); }
    Ref<HYAudioDataProvider> audioDataProvider() const override;
    void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) override { audioDelegates_.add(delegate); }
    void removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) override;

protected:
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;

private:
    void hear(const SampleBufferRef& sound);
    void partnerDidChange(bool isThere);
    void tellWhetherPartnerIsHeard();

    std::atomic<bool> isPartnerHeard_ = true; // not while the headphones are pulled out
    std::vector<Token> observations_;
    Property<Weak<HYAudioSubgraph>> subgraph_{this, "subgraph"};
    std::recursive_mutex deliveryMutex_;
    WeakList<HYAudioDataProviderDelegate> audioDelegates_;
};

} // namespace vela
