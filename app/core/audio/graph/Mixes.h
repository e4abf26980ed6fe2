#pragma once

#include "app/core/audio/graph/MixRenderer.h"
#include "app/core/audio/graph/MixerMatrix.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

namespace vela {

// The engine's mixes: for each output of the mixer in use its configuration, its compressor, and the ring that keeps
// its sound. Everything that changes runs on the engine's configuration queue; the rest may be called from any thread.
class Mixes {
public:
    using Configuration = Ref<HYAudioMixConfiguration>;

    Mixes(HYAudioGraph& engine, MixRenderer& renderer, const Ref<ListController>& layersController);

    // Null without a free bus. `prepare` runs before anything is heard.
    Configuration create(const std::function<void(HYAudioMixConfiguration&)>& prepare = {});
    // False for a mix that is not here. The caller then cleans up the configuration.
    bool destroy(const Configuration& configuration);
    // Reads a stored mix onto its own bus, free or not, and answers the configuration that it replaced, if any.
    Configuration restore(const QVariantMap& record);

    // Before the units are made anew, and after. `output` gives the program mix, behind `masterDynamics`.
    void dropUnits();
    void makeUnits(AudioGraph::Node output, const std::shared_ptr<AudioUnit>& masterDynamics);

    std::vector<Configuration> configurations() const; // by bus
    Configuration configuration(uint32_t mix) const;
    std::shared_ptr<AudioUnit> dynamicsUnit(uint32_t mix) const;
    std::shared_ptr<HYAudioRingBuffer> ring(uint32_t mix) const;
    void setMuted(uint32_t mix, bool muted);

private:
    struct Slot {
        Configuration configuration; // null: the bus is free
        std::shared_ptr<HYAudioRingBuffer> ring;
        AudioGraph::Node dynamicsNode = 0; // 0 for the program mix, whose compressor belongs to the engine
        std::shared_ptr<AudioUnit> dynamics;
        std::shared_ptr<MixRenderer::Mix> rendered;
        QVariantMap preset; // of a compressor that is to be made anew
        bool isBypassed = false;
    };

    void begin(uint32_t bus, const Configuration& configuration);
    void makeDynamics(uint32_t bus);
    void publish();

    HYAudioGraph& engine_;
    MixRenderer& renderer_;
    const Ref<ListController> layersController_;
    AudioGraph::Node output_ = 0;

    mutable std::mutex mutex_; // guards the slots; only held to read or exchange something
    std::array<Slot, MixerMatrix::Buses> slots_;
};

} // namespace vela
