#include "app/core/audio/inputs/HYAudioInputSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/inputs/HYDeviceAudioSourceEffectsSubgraph.h"
#include "app/core/audio/units/HYAudioUnit.h"

namespace vela {

HYAudioInputSubgraph::HYAudioInputSubgraph(HYAudioGraph& graph)
    : output_(weakOf(&graph)),
      graph_(graph.audioGraph()),
      sampleRate_(graph.sampleRate()),
      bufferFrames_(graph.bufferFrameSize()),
      reporter_(graph.audioGraphErrorReporter()),
      writer_(reporter_->registerWriterWithDescription(QStringLiteral("LevelMeteringRenderNotifyProc"))) {
    varispeedNode_ = graph_->addNode(AudioUnitKind::Varispeed);
    varispeed_ = graph_->unit(varispeedNode_);
    logAudioError(HYAudioUnitSetSampleRate(*varispeed_, AudioScope::Global, 0, sampleRate_),
                  "ERROR setting sample rate to unit (%1)", 2);
    inputMeter_ = makeMeter(*varispeed_);
}

void HYAudioInputSubgraph::setup() {
    reset_ = std::make_unique<RealtimeSignal>(Queue(QStringLiteral("com.nemba.audio.reset")), [weak = weakOf(this)] {
        const auto self = weak.lock();
        const auto graph = self ? self->output() : nullptr;
        if (graph) graph->sources().restart(self);
    });
}

std::unique_ptr<UnitMeter> HYAudioInputSubgraph::makeMeter(AudioUnit& unit) const {
    return std::make_unique<UnitMeter>(unit, sampleRate_, bufferFrames_, reporter_, writer_);
}

AudioGraph::Node HYAudioInputSubgraph::lastNode() const {
    return effects_ ? effects_->lastNode() : varispeedNode_;
}

AudioStatus HYAudioInputSubgraph::attachSubgraph(const Ref<HYDeviceAudioSourceEffectsSubgraph>& effects) {
    if (!effects || effects_) return AudioBadArgument;
    const AudioStatus status =
        logAudioError(graph_->connect(varispeedNode_, 0, effects->firstNode(), 0),
                      "Error occurred connecting downstream subgraph last node to mixer. Error code: %1");
    if (status) return status;
    effects_ = effects;
    auto before = makeMeter(*effects->delayUnit()), behind = makeMeter(*effects->dynamicsUnit());
    std::lock_guard lock(metersMutex_);
    inputMeter_ = std::move(before);
    effectsMeter_ = std::move(behind);
    return AudioOk;
}

AudioStatus HYAudioInputSubgraph::removeFromMasterGraph() {
    {
        std::lock_guard lock(metersMutex_);
        inputMeter_ = nullptr;
        effectsMeter_ = nullptr;
    }
    if (effects_) effects_->removeFromMasterGraph();
    logAudioError(graph_->removeNode(varispeedNode_),
                  "ERROR removing varispeed node from master graph. Error code: %1");
    const AudioStatus status =
        logAudioError(graph_->update(), "ERROR updating graph after removing varispeed node: %1");
    reporter_->unregisterWriter(writer_);
    return status;
}

QVariantMap HYAudioInputSubgraph::subgraphSettingsDictionaryRepresentation() const {
    return {{"typeIdentifier", "input"},
            {"volume", volume.load()},
            {"pan", pan.load()},
            {"unmutedClients", unmutedClients.load()}};
}

void HYAudioInputSubgraph::configureSubgraphWithSettings(const QVariantMap& settings) {
    const QString type = settings.value("typeIdentifier").toString();
    if (type != "input") {
        velaLog(LogAudio, 1, QStringLiteral("Type identifier is %1 but should be input.").arg(type));
        return;
    }
    if (const auto value = fromVariant<float>(settings.value("volume"))) volume = *value;
    if (const auto value = fromVariant<float>(settings.value("pan"))) pan = *value;
    if (const auto value = fromVariant<int>(settings.value("unmutedClients"))) unmutedClients = *value;
}

std::optional<HYAudioLevels> HYAudioInputSubgraph::audioLevelsAtTapPosition(uint64_t tap) const {
    std::lock_guard lock(metersMutex_);
    const UnitMeter* meter = tap == EffectsTap && effectsMeter_ ? effectsMeter_.get() : inputMeter_.get();
    return meter && tap <= EffectsTap ? meter->levels() : std::nullopt;
}

void HYAudioInputSubgraph::requestReset() {
    if (!resetRequested_.exchange(true)) reset_->send();
}

} // namespace vela
