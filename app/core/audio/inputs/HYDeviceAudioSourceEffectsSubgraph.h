#pragma once

#include "app/core/audio/inputs/HYAudioSubgraph.h"

namespace vela {

class HYAudioGraph;

// What a source's sound goes through before the mixer: a delay, to bring it in line with late pictures, and a
// compressor and expander. The subgraph in front of it measures both.
class HYDeviceAudioSourceEffectsSubgraph : public HYAudioSubgraph {
public:
    explicit HYDeviceAudioSourceEffectsSubgraph(HYAudioGraph& graph);

    double delayTime() const; // seconds
    AudioStatus setDelayTime(double seconds);
    bool delayUnitActive() const;
    AudioStatus setDelayUnitActive(bool active);
    bool dynamicsUnitActive() const;
    // Tells by HYAudioSubgraphDynamicsUnitActiveChangedNotification.
    AudioStatus setDynamicsUnitActive(bool active);

    // "dynamicsThreshold", "dynamicsHeadroom" and so on, all numbers. Setting writes 0 for those that are missing.
    QVariantMap dynamicsUnitParameters() const;
    AudioStatus setDynamicsUnitParameters(const QVariantMap& parameters);

    const std::shared_ptr<AudioUnit>& delayUnit() const { return delay_; }
    const std::shared_ptr<AudioUnit>& dynamicsUnit() const { return dynamics_; }

    AudioGraph::Node firstNode() const override { return delayNode_; }
    AudioGraph::Node lastNode() const override { return dynamicsNode_; }
    AudioStatus removeFromMasterGraph() override;
    QVariantMap subgraphSettingsDictionaryRepresentation() const override;
    void configureSubgraphWithSettings(const QVariantMap& settings) override;
    std::optional<HYAudioLevels> audioLevelsAtTapPosition(uint64_t) const override { return std::nullopt; }

private:
    const std::shared_ptr<AudioGraph> graph_;
    AudioGraph::Node delayNode_ = 0, dynamicsNode_ = 0;
    std::shared_ptr<AudioUnit> delay_, dynamics_;
};

// The user info has the new state under "change".
inline const QString HYAudioSubgraphDynamicsUnitActiveChangedNotification =
    QStringLiteral("HYAudioSubgraphDynamicsUnitActiveChangedNotification");

} // namespace vela
