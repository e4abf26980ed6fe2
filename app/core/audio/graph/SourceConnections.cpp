#include "app/core/audio/graph/SourceConnections.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/MixRenderer.h"
#include "app/core/audio/inputs/HYAudioInputSubgraph.h"
#include "app/core/audio/inputs/HYDeviceAudioSourceEffectsSubgraph.h"
#include "app/core/audio/inputs/InputSubgraphs.h"
#include "app/core/interfaces/AudioInputDevice.h"

#include <QDateTime>
#include <algorithm>

namespace vela {

namespace {

Ref<HYAudioSubgraph> effectsOf(const Ref<HYAudioSubgraph>& subgraph) {
    const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(subgraph);
    return input ? input->effectsSubgraph() : nullptr;
}

} // namespace

SourceConnections::SourceConnections(HYAudioGraph& engine, const MixRenderer& renderer)
    : engine_(engine), renderer_(renderer), queue_(engine.subgraphConfigurationQueue()) {}

// Lists

std::vector<Ref<HYAudioSource>> SourceConnections::all() const {
    std::lock_guard lock(mutex_);
    std::vector<Source> all;
    for (const auto& connection : connections_) all.push_back(connection.source);
    return all;
}

std::vector<Ref<HYAudioSource>> SourceConnections::of(const Subgraph& subgraph) const {
    std::lock_guard lock(mutex_);
    std::vector<Source> all;
    for (const auto& connection : connections_)
        if (subgraph && connection.subgraph == subgraph) all.push_back(connection.source);
    return all;
}

std::vector<Ref<HYAudioSubgraph>> SourceConnections::subgraphs() const {
    std::lock_guard lock(mutex_);
    std::vector<Subgraph> all;
    for (const auto& connection : connections_)
        if (connection.subgraph && std::find(all.begin(), all.end(), connection.subgraph) == all.end())
            all.push_back(connection.subgraph);
    return all;
}

Ref<HYAudioSubgraph> SourceConnections::subgraphOf(const Source& source) const {
    std::lock_guard lock(mutex_);
    for (const auto& connection : connections_)
        if (connection.source == source) return connection.subgraph;
    return nullptr;
}

void SourceConnections::record(const Source& source, const Subgraph& subgraph) {
    {
        std::lock_guard lock(mutex_);
        const auto known = std::find_if(connections_.begin(), connections_.end(),
                                        [&](const auto& connection) { return connection.source == source; });
        if (known != connections_.end())
            known->subgraph = subgraph;
        else
            connections_.push_back({source, subgraph});
    }
    source->setSubgraph(subgraph);
}

// Connecting

Ref<HYAudioSubgraph> SourceConnections::connect(const Source& source) {
    if (!source) return nullptr;
    return queue_.syncResult([&] { return connect(source, {}, nullptr); });
}

Ref<HYAudioSubgraph> SourceConnections::connect(const Source& source, const QVariantMap& settings,
                                                const Subgraph& before) {
    if (!engine_.mixerNode()) {
        velaLog(LogAudio, 2, QStringLiteral("Mixer not available"));
        return nullptr;
    }
    const QString name = source->audioDescription();
    if (const auto own = subgraphOf(source)) {
        velaLog(LogAudio, 2,
                QStringLiteral("WARNING: Source %1 already is connected to audio mixer. No changes were applied.")
                    .arg(name));
        return own;
    }
    const auto state = source->audioState();
    auto subgraph = findShared(source);
    if (subgraph) {
        velaLog(LogAudio, 3,
                QStringLiteral("Found a matching subgraph for source %1 that is already connected.").arg(name));
        ++subgraph->counter;
        if (!state.muted) subgraph->volume = std::max(highestUnmutedVolume(subgraph), float(state.volume));
    } else {
        subgraph = makeSubgraph(source, before);
        if (!subgraph) {
            if (!settings.isEmpty()) waiting_[state.identifier] = settings;
            return nullptr;
        }
        subgraph->volume = state.muted ? 0 : float(state.volume);
        pasteSettings(settings, subgraph);
    }
    record(source, subgraph);
    if (const auto waiting = waiting_.extract(state.identifier)) applySettings(waiting.mapped(), source);
    engine_.updateMixVolumesForSubgraph(subgraph);
    return subgraph;
}

// Only sources of devices share.
Ref<HYAudioSubgraph> SourceConnections::findShared(const Source& source) const {
    const auto device = source->audioInputKind() == AudioInputKind::Device ? source->audioInputDevice() : nullptr;
    if (!device) return nullptr;
    const QList<int> map = device->validateChannelMap(source->channelMap());
    for (const auto& subgraph : subgraphs_) {
        const auto input = std::dynamic_pointer_cast<HYAudioInputSubgraph>(subgraph);
        if (input && input->deviceIdentifier() == device->deviceIdentifier() && input->channelMap() == map)
            return subgraph;
    }
    return nullptr;
}

Ref<HYAudioSubgraph> SourceConnections::makeSubgraph(const Source& source, const Subgraph& before) {
    const QString name = source->audioDescription();
    velaLog(LogAudio, 3, QStringLiteral("Will connect %1 to mixer.").arg(name));
    renderer_.users()->add();
    const auto subgraph = makeInputSubgraph(refOf(&engine_), source, before);
    if (!subgraph) {
        renderer_.users()->remove();
        return nullptr;
    }
    if (!logAudioError(attach(subgraph),
                       QStringLiteral("Error occurred connecting subgraph for a source to mixer. Error code: %1")))
        velaLog(LogAudio, 3, QStringLiteral("Did connect %1 to mixer.").arg(name));
    return subgraph;
}

AudioStatus SourceConnections::attach(const Subgraph& subgraph) {
    subgraphs_.push_back(subgraph);
    subgraph->counter = 1;
    subgraph->busNumber = engine_.matrix().requestNextFreeMixerBus(MixerMatrix::Input);
    const auto graph = engine_.audioGraph();
    const AudioStatus status =
        logAudioError(graph->connect(subgraph->lastNode(), 0, engine_.mixerNode(), subgraph->busNumber),
                      "ERROR connecting input subgraph to mixer: %1");
    const AudioStatus updated = logAudioError(graph->update(), "ERROR updating graph after connecting nodes: %1");
    if (!updated) engine_.matrix().setMatrixIOVolume(1, subgraph->busNumber, MixerMatrix::Input);
    return status ? status : updated;
}

// Disconnecting

void SourceConnections::disconnect(const Source& source) {
    queue_.sync([&] {
        const auto subgraph = subgraphOf(source);
        if (subgraph && !source->audioState().muted) mute(source);
        if (subgraph && subgraph->counter <= 1) fadeOut({subgraph});
        {
            std::lock_guard lock(mutex_);
            std::erase_if(connections_, [&](const auto& connection) { return connection.source == source; });
        }
        if (!subgraph) return;
        if (!remove(subgraph)) engine_.updateMixVolumesForSubgraph(subgraph);
        source->setSubgraph(nullptr);
    });
}

void SourceConnections::fadeOut(const std::vector<Source>& sources) {
    queue_.sync([&] {
        std::vector<Subgraph> unused;
        for (const auto& subgraph : subgraphs_)
            if (std::ranges::all_of(of(subgraph),
                                    [&](const Source& each) { return std::ranges::count(sources, each); }))
                unused.push_back(subgraph);
        fadeOut(unused);
    });
}

// So that nothing clicks when they are cut off.
void SourceConnections::fadeOut(const std::vector<Subgraph>& subgraphs) {
    bool areHeard = false;
    for (const auto& subgraph : subgraphs) {
        areHeard |= engine_.matrix().matrixIOVolumeOnBus(subgraph->busNumber, MixerMatrix::Input) > 0;
        engine_.matrix().setMatrixIOVolume(0, subgraph->busNumber, MixerMatrix::Input);
    }
    if (areHeard) renderer_.waitForRender();
}

bool SourceConnections::remove(const Subgraph& subgraph) {
    if (std::find(subgraphs_.begin(), subgraphs_.end(), subgraph) == subgraphs_.end()) {
        velaLog(LogAudio, 3,
                QStringLiteral("%1 could not be removed because it was already removed or never added.")
                    .arg(subgraph->description()));
        return false;
    }
    if (subgraph->counter > 1) {
        --subgraph->counter;
        return false;
    }
    auto& matrix = engine_.matrix();
    const uint32_t bus = subgraph->busNumber.exchange(MixerMatrix::NoBus);
    const auto graph = engine_.audioGraph();
    if (bus != MixerMatrix::NoBus)
        logAudioError(graph->disconnectInput(engine_.mixerNode(), bus),
                      "Error occurred disconnecting subgraph from mixer node. Error code: %1");
    velaLog(LogAudio, 3, QStringLiteral("Will disconnect input subgraph %1").arg(subgraph->description()));
    subgraph->removeFromMasterGraph();
    for (uint32_t mix = 0; mix < MixerMatrix::Buses; ++mix) matrix.setMatrixCrosspointVolume(0, bus, mix);
    matrix.releaseMixerBus(bus, MixerMatrix::Input);
    std::erase(subgraphs_, subgraph);
    renderer_.users()->remove();
    return true;
}

// Renewing

std::vector<SourceConnections::Replaced> SourceConnections::takeOut(const std::vector<Subgraph>& subgraphs) {
    std::vector<Replaced> replaced;
    fadeOut(subgraphs);
    for (const auto& subgraph : subgraphs) {
        replaced.push_back({bestSettings(subgraph), of(subgraph), subgraph});
        subgraph->counter = 1;
        remove(subgraph);
        for (const auto& source : replaced.back().sources) record(source, nullptr);
    }
    return replaced;
}

std::vector<SourceConnections::Replaced> SourceConnections::takeOutAll() {
    std::vector<Source> idle; // whose device may be there by now
    for (const auto& source : all())
        if (!subgraphOf(source)) idle.push_back(source);
    auto replaced = takeOut(std::vector(subgraphs_));
    replaced.push_back({{}, idle, nullptr});
    return replaced;
}

void SourceConnections::putBack(const std::vector<Replaced>& replaced) {
    for (const auto& [settings, sources, before] : replaced)
        for (const auto& source : sources)
            connect(source, settings, before); // those after the first share its subgraph
}

void SourceConnections::restart(const Subgraph& subgraph) {
    queue_.sync([&] {
        if (std::find(subgraphs_.begin(), subgraphs_.end(), subgraph) == subgraphs_.end()) return;
        velaLog(LogAudio, 3, QStringLiteral("Restarting input subgraph %1").arg(subgraph->description()));
        putBack(takeOut({subgraph}));
        NMDiagnostics::setCustomValue(QDateTime::currentDateTime().toString(Qt::ISODate),
                                      HYDiagnosticsKeyAudioEngineInputSubgraphsRestart);
    });
}

// Muting

bool SourceConnections::mute(const Source& source) {
    return queue_.syncResult([&] {
        const auto subgraph = subgraphOf(source);
        if (!subgraph) return false;
        if (subgraph->unmutedClients <= 0) {
            velaLog(LogAudio, 2,
                    QStringLiteral("WARNING: Trying to mute input subgraph with %1 unmuted clients for source %2")
                        .arg(subgraph->unmutedClients)
                        .arg(source->audioDescription()));
            return false;
        }
        setVolume(--subgraph->unmutedClients ? highestUnmutedVolume(subgraph, source) : 0, subgraph);
        return true;
    });
}

bool SourceConnections::unmute(const Source& source) {
    return queue_.syncResult([&] {
        const auto subgraph = subgraphOf(source);
        if (!subgraph) return false;
        if (subgraph->unmutedClients < 0) {
            velaLog(LogAudio, 1,
                    QStringLiteral("ERROR trying to unmute input subgraph for source %1, has illegal number of unmuted "
                                   "clients: %2")
                        .arg(source->audioDescription())
                        .arg(subgraph->unmutedClients));
            return false;
        }
        const bool isFirst = subgraph->unmutedClients++ == 0;
        setVolume(isFirst ? float(source->audioState().volume) : highestUnmutedVolume(subgraph), subgraph);
        return true;
    });
}

void SourceConnections::updateVolume(const Source& source) {
    queue_.sync([&] {
        if (const auto subgraph = subgraphOf(source)) setVolume(highestUnmutedVolume(subgraph), subgraph);
    });
}

// The mixes work out their own gains; the subgraph's volume is what is stored and shown.
void SourceConnections::setVolume(float volume, const Subgraph& subgraph) {
    subgraph->volume = volume;
    engine_.updateMixVolumesForSubgraph(subgraph);
}

float SourceConnections::highestUnmutedVolume(const Subgraph& subgraph, const Source& except) const {
    float highest = 0;
    for (const auto& source : of(subgraph)) {
        const auto state = source->audioState();
        if (!state.muted && source != except) highest = std::max(highest, float(state.volume * state.gain));
    }
    return highest;
}

// Settings

QVariantMap SourceConnections::copySettings(const Subgraph& subgraph) const {
    QVariantMap settings;
    for (const auto& part : {subgraph, effectsOf(subgraph)}) {
        if (!part) continue;
        const QVariantMap own = part->subgraphSettingsDictionaryRepresentation();
        settings[own.value("typeIdentifier").toString()] = own;
    }
    return settings;
}

QVariantMap SourceConnections::bestSettings(const Subgraph& subgraph) const {
    const auto sources = of(subgraph);
    const auto parked = sources.empty() ? parked_.end() : parked_.find(sources.front()->audioState().identifier);
    return parked != parked_.end() ? parked->second : copySettings(subgraph);
}

void SourceConnections::pasteSettings(const QVariantMap& settings, const Subgraph& subgraph) const {
    if (settings.contains("input")) subgraph->configureSubgraphWithSettings(settings.value("input").toMap());
    const auto effects = effectsOf(subgraph);
    if (effects && settings.contains("effects"))
        effects->configureSubgraphWithSettings(settings.value("effects").toMap());
}

void SourceConnections::applySettings(const QVariantMap& settings, const Source& source) {
    const auto subgraph = subgraphOf(source);
    if (!subgraph) return;
    const bool isMuted = source->audioState().muted;
    if (subgraph->counter == 1) {
        pasteSettings(settings, subgraph);
        subgraph->unmutedClients = isMuted ? 0 : 1;
    } else if (!isMuted) {
        ++subgraph->unmutedClients;
        setVolume(highestUnmutedVolume(subgraph), subgraph);
    }
}

void SourceConnections::pushSettings(const Source& source) {
    queue_.sync([&] {
        const auto subgraph = subgraphOf(source);
        parked_[source->audioState().identifier] = subgraph ? copySettings(subgraph) : QVariantMap();
    });
}

void SourceConnections::popSettings(const Source& source) {
    queue_.sync([&] {
        if (const auto parked = parked_.extract(source->audioState().identifier))
            applySettings(parked.mapped(), source);
    });
}

void SourceConnections::setSettings(const QVariantMap& settings, const Source& source) {
    queue_.sync([&] {
        const QString identifier = source->audioState().identifier;
        if (!subgraphOf(source))
            waiting_[identifier] = settings;
        else if (const auto parked = parked_.find(identifier); parked != parked_.end())
            parked->second = settings;
        else
            applySettings(settings, source);
    });
}

void SourceConnections::setDynamicsParameters(const QVariantMap& parameters, const Source& source) {
    queue_.sync([&] { setEffect(QStringLiteral("effectsDynamicsParameters"), parameters, source); });
}

void SourceConnections::setDynamicsActive(bool active, const Source& source) {
    queue_.sync([&] { setEffect(QStringLiteral("effectsDynamicsUnitActive"), active, source); });
}

void SourceConnections::setEffect(const QString& key, const QVariant& value, const Source& source) {
    const QString identifier = source->audioState().identifier;
    const auto subgraph = subgraphOf(source);
    const auto parked = parked_.find(identifier);
    if (subgraph && parked == parked_.end()) {
        pasteSettings({{"effects", QVariantMap{{"typeIdentifier", "effects"}, {key, value}}}}, subgraph);
        return;
    }
    auto& settings = subgraph ? parked->second : waiting_[identifier];
    QVariantMap effects = settings.value("effects").toMap();
    effects["typeIdentifier"] = "effects";
    effects[key] = value;
    settings["effects"] = effects;
}

} // namespace vela
