#pragma once

#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/audio/inputs/UnitMeter.h"
#include "platform/threads/RealtimeSignal.h"

#include <QList>

namespace vela {

class HYAudioGraph;
class HYDeviceAudioSourceEffectsSubgraph;

// The base of all inputs: a unit that changes speed and rate plays into the mixer what its input callback gives.
// Effects may stand behind it.
class HYAudioInputSubgraph : public HYAudioSubgraph {
public:
    // Puts effects behind the input. AudioBadArgument when there are some already.
    AudioStatus attachSubgraph(const Ref<HYDeviceAudioSourceEffectsSubgraph>& effects);
    Ref<HYDeviceAudioSourceEffectsSubgraph> effectsSubgraph() const { return effects_; }

    // Which channels of the input are played. Only those of devices can be chosen.
    virtual AudioStatus mapChannels(const QList<int>&) { return AudioOk; }
    virtual QList<int> channelMap() const { return {0, 1}; }
    // The device that feeds it, by its identifier; empty for other inputs. Sources of one device and map share it.
    virtual QString deviceIdentifier() const { return {}; }

    // Asks the engine, once, to put a new subgraph in place of this one. Producers stop delivering from then on. From
    // any thread, also real-time ones.
    void requestReset();
    bool resetRequested() const { return resetRequested_; }

    AudioGraph::Node lastNode() const override;
    // Takes the effects along.
    AudioStatus removeFromMasterGraph() override;
    QVariantMap subgraphSettingsDictionaryRepresentation() const override;
    void configureSubgraphWithSettings(const QVariantMap& settings) override;
    std::optional<HYAudioLevels> audioLevelsAtTapPosition(uint64_t tap) const override;

protected:
    explicit HYAudioInputSubgraph(HYAudioGraph& graph);
    void setup() override;

    // The unit that pulls the input. Who derives from this sets its callback, and the rate of what that gives.
    AudioUnit& varispeed() const { return *varispeed_; }
    Ref<HYAudioGraph> output() const { return output_.lock(); }

private:
    std::unique_ptr<UnitMeter> makeMeter(AudioUnit& unit) const;

    const Weak<HYAudioGraph> output_;
    const std::shared_ptr<AudioGraph> graph_;
    const double sampleRate_;
    const uint32_t bufferFrames_;
    const Ref<HYAudioErrorReporter> reporter_;
    const uint64_t writer_;
    AudioGraph::Node varispeedNode_ = 0;
    std::shared_ptr<AudioUnit> varispeed_;
    Ref<HYDeviceAudioSourceEffectsSubgraph> effects_;

    mutable std::mutex metersMutex_;
    std::unique_ptr<UnitMeter> inputMeter_, effectsMeter_;

    std::atomic<bool> resetRequested_{false};
    std::unique_ptr<RealtimeSignal> reset_;
};

} // namespace vela
