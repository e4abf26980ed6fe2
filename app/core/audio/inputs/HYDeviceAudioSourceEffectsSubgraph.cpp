#include "app/core/audio/inputs/HYDeviceAudioSourceEffectsSubgraph.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/HYAudioUnit.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

// By number of the unit's parameter: the key under which it is stored, and what is logged when setting it fails.
struct Parameter {
    const char *key, *message;
};
constexpr std::array<Parameter, 7> Parameters{
    {{"dynamicsThreshold", "Error while setting dynamics threshold: %1"},
     {"dynamicsHeadroom", "Error while setting dynamics headroom: %1"},
     {"dynamicsExpansionRatio", "Error while setting dynamics expansion ratio: %1"},
     {"dynamicsExpansionThreshold", "Error while setting dynamics expansion threshold: %1"},
     {"dynamicsAttack", "Error while setting dynamics attack time: %1"},
     {"dynamicsRelease", "Error while setting dynamics release time: %1"},
     {"dynamicsMasterGain", "Error while setting dynamics master gain: %1"}}};

bool isActive(const AudioUnit& unit, const char* message) {
    bool isBypassed = false;
    logAudioError(unit.bypass(isBypassed), message);
    return !isBypassed;
}

} // namespace

HYDeviceAudioSourceEffectsSubgraph::HYDeviceAudioSourceEffectsSubgraph(HYAudioGraph& graph)
    : graph_(graph.audioGraph()) {
    const double rate = graph.sampleRate();
    const auto dynamics = HYAudioUnitCreateDynamicsUnit(*graph_);
    const auto delay = HYAudioUnitCreateDelayUnit(*graph_, 0, rate);
    dynamicsNode_ = dynamics.node;
    dynamics_ = dynamics.unit;
    delayNode_ = delay.node;
    delay_ = delay.unit;
    logAudioError(graph_->connect(delayNode_, 0, dynamicsNode_, 0),
                  "Error occurred connecting dynamics to delay. Error code: %1");
    for (const auto& unit : {dynamics_, delay_})
        logAudioError(HYAudioUnitSetSampleRate(*unit, AudioScope::Global, 0, rate),
                      "ERROR while setting sample rate to unit (%1)");
}

double HYDeviceAudioSourceEffectsSubgraph::delayTime() const {
    float seconds = 0;
    logAudioError(delay_->parameter({AudioDelayTime}, seconds), "Error while getting delay time: %1");
    return double(seconds);
}

AudioStatus HYDeviceAudioSourceEffectsSubgraph::setDelayTime(double seconds) {
    return logAudioError(delay_->setParameter({AudioDelayTime}, float(seconds)), "Error while setting delay time: %1");
}

bool HYDeviceAudioSourceEffectsSubgraph::delayUnitActive() const {
    return isActive(*delay_, "Error while getting delay bypass: %1");
}

AudioStatus HYDeviceAudioSourceEffectsSubgraph::setDelayUnitActive(bool active) {
    return logAudioError(delay_->setBypass(!active), "Error while setting delay bypass: %1");
}

bool HYDeviceAudioSourceEffectsSubgraph::dynamicsUnitActive() const {
    return isActive(*dynamics_, "Error while getting dynamics bypass: %1");
}

AudioStatus HYDeviceAudioSourceEffectsSubgraph::setDynamicsUnitActive(bool active) {
    const AudioStatus status = logAudioError(dynamics_->setBypass(!active), "Error while setting dynamics bypass: %1");
    if (!status)
        NotificationCenter::shared().post(HYAudioSubgraphDynamicsUnitActiveChangedNotification, this,
                                          {{"change", active}});
    return status;
}

QVariantMap HYDeviceAudioSourceEffectsSubgraph::dynamicsUnitParameters() const {
    QVariantMap result;
    for (uint32_t id = 0; id < Parameters.size(); ++id) {
        float value = 0;
        logAudioError(dynamics_->parameter({id}, value), "Error while getting dynamics parameter: %1");
        result[Parameters[id].key] = value;
    }
    return result;
}

AudioStatus HYDeviceAudioSourceEffectsSubgraph::setDynamicsUnitParameters(const QVariantMap& parameters) {
    const AudioParameterGroup group(*dynamics_);
    AudioStatus status = AudioOk;
    for (uint32_t id = 0; id < Parameters.size(); ++id) {
        const float value = parameters.value(Parameters[id].key).toFloat();
        status = logAudioError(dynamics_->setParameter({id}, value), Parameters[id].message);
    }
    return status;
}

AudioStatus HYDeviceAudioSourceEffectsSubgraph::removeFromMasterGraph() {
    // Whoever feeds it, or is fed by it, may have been taken out before; its nodes take their connections along.
    logAudioError(graph_->removeNode(dynamicsNode_),
                  "Error occurred removing dynamics node from master graph. Error code: %1");
    logAudioError(graph_->removeNode(delayNode_),
                  "Error occurred removing delay node from master graph. Error code: %1");
    return logAudioError(graph_->update(), "Error while updating graph after removing nodes: %1");
}

QVariantMap HYDeviceAudioSourceEffectsSubgraph::subgraphSettingsDictionaryRepresentation() const {
    return {{"typeIdentifier", "effects"},
            {"effectsDelayTime", delayTime()},
            {"effectsDelayUnitActive", delayUnitActive()},
            {"effectsDynamicsUnitActive", dynamicsUnitActive()},
            {"effectsDynamicsParameters", dynamicsUnitParameters()}};
}

void HYDeviceAudioSourceEffectsSubgraph::configureSubgraphWithSettings(const QVariantMap& settings) {
    const QString type = settings.value("typeIdentifier").toString();
    if (type != "effects") {
        velaLog(LogAudio, 1, QStringLiteral("Type identifier is %1 but should be effects.").arg(type));
        return;
    }
    if (const auto time = fromVariant<double>(settings.value("effectsDelayTime"))) setDelayTime(*time);
    if (const auto active = fromVariant<bool>(settings.value("effectsDelayUnitActive"))) setDelayUnitActive(*active);
    if (const auto active = fromVariant<bool>(settings.value("effectsDynamicsUnitActive")))
        setDynamicsUnitActive(*active);
    const auto parameters = settings.value("effectsDynamicsParameters").toMap();
    if (!parameters.isEmpty()) setDynamicsUnitParameters(parameters);
}

} // namespace vela
