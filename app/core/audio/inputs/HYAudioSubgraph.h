#pragma once

#include "app/core/audio/core/HYAudioLevels.h"
#include "platform/audio/AudioGraph.h"

#include <QVariantMap>

namespace vela {

class HYAudioSource;

// A chain of units that feeds one input of the engine's mixer, or stands behind such a chain. Made, configured and
// removed on the engine's configuration queue.
class HYAudioSubgraph : public Object {
public:
    // Where a chain is measured.
    enum Tap : uint64_t { InputTap = 0, SourceTap = 1, EffectsTap = 2 };

    // The node whose output 0 goes on, and the one that takes the chain's input, if it has one.
    virtual AudioGraph::Node lastNode() const = 0;
    virtual AudioGraph::Node firstNode() const { return 0; }
    // Takes all its nodes out of the graph. Renders then use nothing of it any more.
    virtual AudioStatus removeFromMasterGraph() = 0;

    // Property lists that move a chain's state to its replacement.
    virtual QVariantMap subgraphSettingsDictionaryRepresentation() const = 0;
    virtual void configureSubgraphWithSettings(const QVariantMap& settings) = 0;

    // In dB. From any thread.
    virtual std::optional<HYAudioLevels> audioLevelsAtTapPosition(uint64_t tap) const = 0;

    // Bookkeeping of the engine for chains that feed the mixer.
    std::atomic<uint32_t> busNumber{UINT32_MAX};
    std::atomic<int> counter{0};        // sources that share it
    std::atomic<int> unmutedClients{0}; // of those
    std::atomic<float> volume{0}, pan{0.5f};
};

} // namespace vela
