#include "app/core/audio/graph/Mixes.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/HYAudioUnit.h"

namespace vela {

namespace {

constexpr double KeptSeconds = 10;
// Hardly ever in the way.
constexpr std::array<float, 7> DynamicsDefaults{20, 40, 10, -90, 0.005f, 0.05f, 0};

void applyDefaults(AudioUnit& dynamics) {
    const AudioParameterGroup group(dynamics);
    for (uint32_t id = 0; id < DynamicsDefaults.size(); ++id)
        logAudioError(dynamics.setParameter({id}, DynamicsDefaults[id]), "ERROR setting dynamics parameter: %1");
}

} // namespace

Mixes::Mixes(HYAudioGraph& engine, MixRenderer& renderer, const Ref<ListController>& layersController)
    : engine_(engine), renderer_(renderer), layersController_(layersController) {}

// Coming and going

Ref<HYAudioMixConfiguration> Mixes::create(const std::function<void(HYAudioMixConfiguration&)>& prepare) {
    const uint32_t bus = engine_.matrix().requestNextFreeMixerBus(MixerMatrix::Output);
    if (bus == MixerMatrix::NoBus) {
        velaLog(LogAudio, 2, QStringLiteral("No more output busses available!"));
        return nullptr;
    }
    const auto configuration = make<HYAudioMixConfiguration>(refOf(&engine_), layersController_, bus);
    if (prepare) prepare(*configuration);
    begin(bus, configuration);
    return configuration;
}

// A ring that someone still reads stays as it is, and the bus gets another one.
void Mixes::begin(uint32_t bus, const Configuration& configuration) {
    Slot& slot = slots_[bus];
    const bool isNew = !slot.configuration;
    if (isNew && slot.ring && slot.ring.use_count() == 1) {
        HYAudioRingBufferClear(slot.ring.get());
    } else if (isNew) {
        const auto frames = uint32_t(engine_.sampleRate() * KeptSeconds);
        std::shared_ptr<HYAudioRingBuffer> ring(HYAudioRingBufferCreate(2, sizeof(float), frames),
                                                HYAudioRingBufferDispose);
        std::lock_guard lock(mutex_);
        slot.ring = std::move(ring);
    }
    {
        std::lock_guard lock(mutex_);
        slot.configuration = configuration;
    }
    if (isNew) makeDynamics(bus);
    engine_.matrix().setMatrixIOVolume(1, bus, MixerMatrix::Output);
    engine_.outputVolumeChangedForMixConfiguration(configuration);
    engine_.updateMixVolumesForConfiguration(configuration);
    publish();
}

bool Mixes::destroy(const Configuration& configuration) {
    const uint32_t bus = configuration->mixID();
    if (bus >= slots_.size() || slots_[bus].configuration != configuration) return false;
    Slot& slot = slots_[bus];
    engine_.matrix().setMatrixIOVolume(0, bus, MixerMatrix::Output);
    renderer_.waitForRender(); // the sound ends, instead of being cut off
    std::shared_ptr<AudioUnit> dynamics;
    {
        std::lock_guard lock(mutex_);
        slot.configuration = nullptr;
        slot.dynamics.swap(dynamics);
        slot.rendered = nullptr;
    }
    publish();
    const auto graph = engine_.audioGraph();
    if (slot.dynamicsNode && graph) {
        graph->removeNode(slot.dynamicsNode);
        logAudioError(graph->update(), "Error occurred while updating graph: %1");
        velaLog(LogAudio, 3,
                QStringLiteral("Disposed of mix dynamics node %1 for output bus %2").arg(slot.dynamicsNode).arg(bus));
    }
    slot.dynamicsNode = 0;
    for (uint32_t input = 0; input < MixerMatrix::Buses; ++input)
        engine_.matrix().setMatrixCrosspointVolume(0, input, bus);
    engine_.matrix().releaseMixerBus(bus, MixerMatrix::Output);
    return true;
}

Ref<HYAudioMixConfiguration> Mixes::restore(const QVariantMap& record) {
    const auto stored = fromVariant<int64_t>(record.value("mixID"));
    if (!stored || *stored < 0 || *stored >= int64_t(slots_.size())) return nullptr;
    const auto bus = uint32_t(*stored);
    const auto before = slots_[bus].configuration;
    if (!before && engine_.matrix().requestMixerBus(bus, MixerMatrix::Output) != bus) {
        velaLog(LogAudio, 1, QStringLiteral("Error occurred requesting mixer bus %1.").arg(bus));
        return nullptr;
    }
    const auto configuration = make<HYAudioMixConfiguration>(refOf(&engine_), layersController_, bus);
    begin(bus, configuration);
    configuration->restoreFromDictionaryRepresentation(record);
    setMuted(bus, configuration->mute());
    return before;
}

// Units

void Mixes::makeDynamics(uint32_t bus) {
    const auto graph = engine_.audioGraph();
    if (!graph || !engine_.mixerNode() || bus == engine_.masterMixID()) return;
    const auto created = HYAudioUnitCreateDynamicsUnit(*graph);
    applyDefaults(*created.unit);
    logAudioError(HYAudioUnitSetSampleRate(*created.unit, AudioScope::Global, 0, engine_.sampleRate()),
                  "Error setting sampling rate on dynamics unit: %1");
    logAudioError(graph->connect(engine_.mixerNode(), bus, created.node, 0), "Error connecting dynamics node: %1");
    logAudioError(graph->update(), "Error updating graph: %1");
    velaLog(LogAudio, 3, QStringLiteral("Created mix dynamics node %1 for output bus %2").arg(created.node).arg(bus));
    std::lock_guard lock(mutex_);
    slots_[bus].dynamicsNode = created.node;
    slots_[bus].dynamics = created.unit;
}

void Mixes::dropUnits() {
    for (Slot& slot : slots_) {
        if (slot.dynamics) {
            slot.preset = slot.dynamics->state(QStringLiteral("mix"));
            slot.dynamics->bypass(slot.isBypassed);
        }
        std::lock_guard lock(mutex_);
        slot.dynamics = nullptr;
        slot.dynamicsNode = 0;
        slot.rendered = nullptr;
    }
    publish();
}

void Mixes::makeUnits(AudioGraph::Node output, const std::shared_ptr<AudioUnit>& masterDynamics) {
    output_ = output;
    applyDefaults(*masterDynamics);
    {
        std::lock_guard lock(mutex_);
        slots_[engine_.masterMixID()].dynamics = masterDynamics;
    }
    for (uint32_t bus = 0; bus < slots_.size(); ++bus) {
        Slot& slot = slots_[bus];
        if (!slot.configuration) continue;
        makeDynamics(bus);
        if (slot.preset.isEmpty()) continue;
        logAudioError(slot.dynamics->restoreState(slot.preset),
                      QStringLiteral("ERROR restoring dynamics effect preset for mix %1: %2").arg(bus));
        slot.dynamics->setBypass(slot.isBypassed);
        slot.preset.clear();
    }
    publish();
}

// Each mix begins with a fade.
void Mixes::publish() {
    std::vector<std::shared_ptr<MixRenderer::Mix>> rendered;
    for (uint32_t bus = 0; bus < slots_.size(); ++bus) {
        Slot& slot = slots_[bus];
        const auto node = bus == engine_.masterMixID() ? output_ : slot.dynamicsNode;
        if (!slot.configuration || !slot.ring || !node || !slot.dynamics) continue;
        if (!slot.rendered) {
            auto mix = std::make_shared<MixRenderer::Mix>(bus, node, slot.ring, engine_.sampleRate(),
                                                          engine_.bufferFrameSize(), true);
            mix->muteRequested = slot.configuration->mute();
            std::lock_guard lock(mutex_);
            slot.rendered = std::move(mix);
        }
        rendered.push_back(slot.rendered);
    }
    renderer_.setMixes(std::move(rendered));
}

// Lists

std::vector<Ref<HYAudioMixConfiguration>> Mixes::configurations() const {
    std::lock_guard lock(mutex_);
    std::vector<Configuration> all;
    for (const Slot& slot : slots_)
        if (slot.configuration) all.push_back(slot.configuration);
    return all;
}

Ref<HYAudioMixConfiguration> Mixes::configuration(uint32_t mix) const {
    std::lock_guard lock(mutex_);
    return mix < slots_.size() ? slots_[mix].configuration : nullptr;
}

std::shared_ptr<AudioUnit> Mixes::dynamicsUnit(uint32_t mix) const {
    std::lock_guard lock(mutex_);
    return mix < slots_.size() && slots_[mix].configuration ? slots_[mix].dynamics : nullptr;
}

std::shared_ptr<HYAudioRingBuffer> Mixes::ring(uint32_t mix) const {
    std::lock_guard lock(mutex_);
    return mix < slots_.size() && slots_[mix].configuration ? slots_[mix].ring : nullptr;
}

void Mixes::setMuted(uint32_t mix, bool muted) {
    std::lock_guard lock(mutex_);
    if (mix < slots_.size() && slots_[mix].rendered) slots_[mix].rendered->muteRequested = muted;
}

} // namespace vela
