#include "app/core/audio/graph/HYAudioGraph.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/MixFetch.h"
#include "app/core/audio/graph/Mixes.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/outputs/EngineOutputs.h"
#include "app/core/audio/units/HYAudioUnit.h"
#include "app/core/audio/virtualdevices/EngineVirtualDevices.h"
#include "platform/object/NotificationCenter.h"

#include <QDateTime>
#include <algorithm>

namespace vela {

namespace {

const QString BufferSizeKey = QStringLiteral("HYUserDefaultsAudioGraphBufferSizeKey");

uint32_t usableBufferSize(int frames) {
    return frames > 0 && frames <= 4096 ? uint32_t(frames) : 512;
}

} // namespace

HYAudioGraph::HYAudioGraph(const Context& context)
    : layersController_(context.layersController),
      drift_(context.drift),
      configurationQueue_(instanceName("configurationQueue")),
      errorReporter_(make<HYAudioErrorReporter>()),
      sampleRate_(context.sampleRate),
      bufferFrameSize_(usableBufferSize(HYUserDefaults::userDefaultForKey(BufferSizeKey).toInt())) {
    updateContextIdentifier(context.uniqueIdentifier);
}

HYAudioGraph::~HYAudioGraph() {
    cleanup();
}

void HYAudioGraph::setup() {
    renderer_ = std::make_unique<MixRenderer>(errorReporter_, configurationQueue_, [](double elapsed, double allowed) {
        velaLog(
            LogAudio, 2,
            QStringLiteral("Render duration %1 breached max allowed schedule interval %2.").arg(elapsed).arg(allowed));
    });
    mixes_ = std::make_unique<Mixes>(*this, *renderer_, layersController_);
    sources_ = std::make_unique<SourceConnections>(*this, *renderer_);
    outputs_ = make<EngineOutputs>(refOf(this));
    virtualDevices_ = make<EngineVirtualDevices>(refOf(this));
    observations_.push_back(NotificationCenter::shared().observe(
        this, HYAudioGraphNotificationFrameBufferSizeChanged, nullptr,
        [this](const Notification& notification) {
            setBufferFrameSize(notification.userInfo.value("HYAudioGraphNewFrameBufferSize").toInt());
        },
        Queue::main()));
    rebuildAudiograph();
}

// What it runs with

QString HYAudioGraph::contextIdentifier() const {
    std::lock_guard lock(mutex_);
    return contextIdentifier_;
}

void HYAudioGraph::updateContextIdentifier(int uniqueIdentifier) {
    std::lock_guard lock(mutex_);
    contextIdentifier_ = QString::number(uniqueIdentifier);
}

void HYAudioGraph::setBufferFrameSize(int frames) {
    if (bufferFrameSize_.exchange(usableBufferSize(frames)) == usableBufferSize(frames)) return;
    rebuildAudiograph();
    outputs_->reconnectOutputDevices();
}

void HYAudioGraph::adjustSampleRate(double rate) {
    if (rate == sampleRate_ || rate <= 0) return;
    sampleRate_ = rate;
    rebuildAudiograph();
    outputs_->reconnectOutputDevices();
    virtualDevices_->adjustVirtualAudioDevicesSampleRate();
}

AudioStreamDescription HYAudioGraph::streamBasicDescription() const {
    return AudioStreamDescription::interleaved(sampleRate_, 2, 32, true);
}

AudioStreamDescription HYAudioGraph::internalStreamBasicDescription() const {
    return AudioStreamDescription::planarFloat(sampleRate_, 2);
}

std::shared_ptr<AudioGraph> HYAudioGraph::audioGraph() const {
    std::lock_guard lock(mutex_);
    return graph_;
}

bool HYAudioGraph::isRunning() const {
    const auto graph = audioGraph();
    return graph && graph->isRunning();
}

// Building

void HYAudioGraph::rebuildAudiograph() {
    configurationQueue_.sync([this] {
        if (!cleanedUp_) rebuild();
    });
}

void HYAudioGraph::rebuild() {
    velaLog(LogAudio, 3, QStringLiteral("Rebuilding audio graph ..."));
    stopRendering();
    const auto sources = sources_->takeOutAll();
    disposeGraph();
    buildGraph();
    if (!masterMixConfiguration()) {
        mixes_->create([](HYAudioMixConfiguration& master) {
            master.title = QStringLiteral("Program Mix");
            master.followsMasterMixOutputVolume = true;
            master.isPersisted = true;
        });
        post(HYAudioGraphMixWasAddedNotification);
    }
    for (const auto& configuration : mixes_->configurations()) {
        matrix_.setMatrixIOVolume(1, configuration->mixID(), MixerMatrix::Output);
        outputVolumeChangedForMixConfiguration(configuration);
    }
    sources_->putBack(sources);
    renderer_->start({audioGraph(), sampleRate_, bufferFrameSize_, drift_});
    NMDiagnostics::setCustomValue(QDateTime::currentDateTime().toString(Qt::ISODate),
                                  HYDiagnosticsKeyAudioEngineRestart);
}

// The matrix feeds the program mix's compressor, and that the output.
void HYAudioGraph::buildGraph() {
    const auto graph = std::make_shared<AudioGraph>();
    const double rate = sampleRate_;
    const auto output = graph->addNode(AudioUnitKind::GenericOutput);
    const auto dynamics = HYAudioUnitCreateDynamicsUnit(*graph);
    const auto mixer = graph->addNode(AudioUnitKind::MatrixMixer);
    const auto matrix = graph->unit(mixer);
    for (const auto& unit : {graph->unit(output), dynamics.unit})
        logAudioError(HYAudioUnitSetSampleRate(*unit, AudioScope::Global, 0, rate),
                      "Error occurred setting sample rate to a unit: %1");
    logAudioError(HYAudioUnitSetBusses(*matrix, AudioScope::Input, MixerMatrix::Buses, 2, rate),
                  "Error occurred setting mixer input busses: %1");
    logAudioError(HYAudioUnitSetBusses(*matrix, AudioScope::Output, MixerMatrix::Buses, 2, rate),
                  "Error occurred setting mixer output busses: %1");
    logAudioError(graph->connect(dynamics.node, 0, output, 0),
                  "Error occurred connecting dynamics node to output node: %1");
    logAudioError(graph->connect(mixer, masterMixID(), dynamics.node, 0),
                  "Error occurred connecting mixer node to dynamics node: %1");
    logAudioError(graph->initialize(), "Could not initialize new audio graph (%1)");
    velaLog(LogAudio, 3, QStringLiteral("Will start audio graph.\n") + graph->description());
    logAudioError(graph->start(), "Error occurred while starting graph: %1");
    {
        std::lock_guard lock(mutex_);
        graph_ = graph;
    }
    matrix_.setUnit(matrix);
    matrix_.setMatrixMasterVolume(1);
    mixerNode_ = mixer;
    mixes_->makeUnits(output, dynamics.unit);
}

// The sound ends, instead of being cut off.
void HYAudioGraph::stopRendering() {
    matrix_.setMatrixMasterVolume(0);
    renderer_->waitForRender();
    renderer_->stop();
}

void HYAudioGraph::disposeGraph() {
    mixes_->dropUnits();
    matrix_.setUnit(nullptr);
    mixerNode_ = 0;
    std::lock_guard lock(mutex_);
    graph_ = nullptr;
}

void HYAudioGraph::cleanup() {
    if (cleanedUp_.exchange(true) || !renderer_) return;
    observations_.clear();
    virtualDevices_->cleanup();
    configurationQueue_.sync([this] {
        stopRendering();
        for (const auto& source : sources_->all()) sources_->disconnect(source);
        disposeGraph();
        renderer_->setOutputs({});
    });
    outputs_->cleanup();
    for (const auto& configuration : mixes_->configurations()) configuration->cleanup();
    errorReporter_->cleanup();
}

void HYAudioGraph::suspressAudioGraphUpdates() {
    suspressUpdates_ = true;
    for (const auto& configuration : mixes_->configurations()) configuration->setSuspressUpdates(true);
}

void HYAudioGraph::resumeAudioGraphUpdates() {
    suspressUpdates_ = false;
    for (const auto& configuration : mixes_->configurations()) {
        configuration->setSuspressUpdates(false);
        configuration->updateLayers();
    }
}

void HYAudioGraph::logInformation() const {
    const auto graph = audioGraph();
    if (!graph) return;
    velaLog(LogAudio, 1, graph->description());
    for (const auto node : graph->nodes()) {
        const auto unit = graph->unit(node);
        if (!unit) continue;
        velaLog(LogAudio, 1, QStringLiteral("node %1: %2").arg(node).arg(fourCharText(uint32_t(unit->kind()))));
        for (const auto scope : {AudioScope::Input, AudioScope::Output})
            for (uint32_t bus = 0; bus < unit->busCount(scope); ++bus) {
                AudioStreamDescription format;
                unit->format(scope, bus, format);
                velaLog(LogAudio, 1,
                        QStringLiteral("- %1%2/%3: %4")
                            .arg(scope == AudioScope::Input ? "i" : "o", QString::number(bus),
                                 QString::number(unit->busCount(scope)),
                                 HYAudioUnitCreateStringFromAudioStreamBasicDescription(format)));
            }
    }
    const auto devices = outputs_->availableOutputDevices();
    velaLog(LogAudio, 1, QStringLiteral("**** Output Devices (%1) ****").arg(devices.size()));
    for (const auto& device : devices) device->logInformation();
}

void HYAudioGraph::post(const QString& notification) const {
    Queue::main().async([weak = weakOf(this), notification] {
        if (const auto self = weak.lock()) NotificationCenter::shared().post(notification, self.get());
    });
}

// Mixes

Ref<HYAudioMixConfiguration> HYAudioGraph::createMix() {
    return createMixMinusSources({});
}

Ref<HYAudioMixConfiguration> HYAudioGraph::createMixMinusSources(const QList<Ref<HYAudioSource>>& sources) {
    const auto created = configurationQueue_.syncResult([&]() -> Ref<HYAudioMixConfiguration> {
        if (cleanedUp_) return nullptr;
        return mixes_->create([&](HYAudioMixConfiguration& configuration) {
            configuration.setSuspressUpdates(suspressUpdates_);
            for (const auto& source : sources) configuration.addMinusSource(source);
        });
    });
    if (created) post(HYAudioGraphMixWasAddedNotification);
    return created;
}

bool HYAudioGraph::destroyMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration) {
    if (!configuration || configuration == masterMixConfiguration()) return false;
    if (!configurationQueue_.syncResult([&] { return !cleanedUp_ && mixes_->destroy(configuration); })) return false;
    configuration->cleanup();
    post(HYAudioGraphMixWasRemovedNotification);
    return true;
}

QList<uint32_t> HYAudioGraph::activeMixes() const {
    QList<uint32_t> active;
    for (const auto& configuration : mixes_->configurations()) active.append(configuration->mixID());
    return active;
}

uint32_t HYAudioGraph::availableMixes() const {
    return MixerMatrix::Buses - uint32_t(activeMixes().size());
}

Ref<HYAudioMixConfiguration> HYAudioGraph::configurationForMix(uint32_t mix) const {
    return mixes_->configuration(mix);
}

Ref<HYAudioMixConfiguration> HYAudioGraph::configurationForIdentifier(const QString& identifier) const {
    for (const auto& configuration : mixes_->configurations())
        if (configuration->identifier() == identifier) return configuration;
    return nullptr;
}

uint32_t HYAudioGraph::mixConfigurationIDForIdentifier(const QString& identifier) const {
    const auto configuration = configurationForIdentifier(identifier);
    return configuration ? configuration->mixID() : masterMixID();
}

std::shared_ptr<AudioUnit> HYAudioGraph::dynamicsUnitForMix(uint32_t mix) const {
    return mixes_->dynamicsUnit(mix);
}

QVariantMap HYAudioGraph::dictionaryRepresentation() const {
    QVariantList records;
    for (const auto& configuration : mixes_->configurations())
        if (configuration->isPersisted()) records.append(configuration->dictionaryRepresentation());
    return {{"HYAudioGraphMixConfigurations", records}};
}

void HYAudioGraph::restoreFromDictionaryRepresentation(const QVariantMap& record) {
    restoreOldMasterMix(record);
    for (const QVariant& entry : record.value("HYAudioGraphMixConfigurations").toList()) {
        const auto replaced = configurationQueue_.syncResult([&] { return mixes_->restore(entry.toMap()); });
        if (replaced) replaced->cleanup();
    }
    for (const auto& configuration : mixes_->configurations()) configuration->setSuspressUpdates(suspressUpdates_);
    rebuildAudiograph();
}

// Older documents keep what is now the record of the program mix at the top.
void HYAudioGraph::restoreOldMasterMix(const QVariantMap& record) {
    const auto master = masterMixConfiguration();
    if (const QVariant volume = record.value("HYAudioGraphOutputVolume"); isNumericVariant(volume)) {
        master->outputVolume = volume.toDouble();
        master->title = QStringLiteral("Program Mix");
    }
    const QString prefix = QStringLiteral("com.marbeck.audiograph.enhanceunit.");
    if (const QVariant enabled = record.value(prefix + "enabled"); isNumericVariant(enabled))
        master->setDynamicsEffectIsEnabled(enabled.toBool());
    const auto dynamics = dynamicsUnitForMix(masterMixID());
    if (!dynamics || !isNumericVariant(record.value(prefix + "threshold"))) return;
    uint32_t id = 0;
    for (const char* name :
         {"threshold", "headroom", "expansionratio", "expansionthreshold", "attacktime", "releasetime", "mastergain"}) {
        const QVariant value = record.value(prefix + name);
        if (isNumericVariant(value)) dynamics->setParameter({id}, value.toFloat());
        ++id;
    }
}

// Gains

void HYAudioGraph::mixConfigurationChangedForSource(const Ref<HYAudioMixConfiguration>& configuration,
                                                    const Ref<HYAudioSource>& source) {
    if (suspressUpdates_ || cleanedUp_ || configurationForMix(configuration->mixID()) != configuration) return;
    const auto subgraph = source ? sources_->subgraphOf(source) : nullptr;
    if (source && !subgraph) return;
    updateMixVolumes(subgraph ? std::vector{subgraph} : sources_->subgraphs(), {configuration});
}

void HYAudioGraph::updateMixVolumesForSubgraph(const Ref<HYAudioSubgraph>& subgraph) {
    updateMixVolumes({subgraph}, mixes_->configurations());
}

void HYAudioGraph::updateMixVolumesForConfiguration(const Ref<HYAudioMixConfiguration>& configuration) {
    updateMixVolumes(sources_->subgraphs(), {configuration});
}

void HYAudioGraph::updateMixVolumes(const std::vector<Ref<HYAudioSubgraph>>& subgraphs,
                                    const std::vector<Ref<HYAudioMixConfiguration>>& configurations) {
    struct Gain {
        uint32_t input, mix;
        float volume;
    };
    std::vector<Gain> gains;
    std::lock_guard lock(gainsMutex_);
    for (const auto& subgraph : subgraphs) {
        const auto sources = sources_->of(subgraph);
        for (const auto& configuration : configurations)
            gains.push_back(
                {subgraph->busNumber, configuration->mixID(), configuration->effectiveVolumeForSources(sources)});
    }
    const auto together = matrix_.group();
    for (const auto& [input, mix, volume] : gains) matrix_.setMatrixCrosspointVolume(volume, input, mix);
}

void HYAudioGraph::outputVolumeChangedForMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration) {
    const auto master = masterMixConfiguration();
    const bool follows = configuration->followsMasterMixOutputVolume() && master;
    const double volume = follows ? master->outputVolume() : configuration->outputVolume();
    matrix_.setMatrixIOVolume(float(volume), configuration->mixID(), MixerMatrix::Output);
    configuration->troubles->tell("volume", {.text = volume == 0 ? "The mix is turned down" : ""});
    if (configuration != master) return;
    for (const auto& other : mixes_->configurations())
        if (other != master && other->followsMasterMixOutputVolume()) outputVolumeChangedForMixConfiguration(other);
}

void HYAudioGraph::muteChangedForMixConfiguration(const Ref<HYAudioMixConfiguration>& configuration) {
    if (configurationForMix(configuration->mixID()) == configuration)
        mixes_->setMuted(configuration->mixID(), configuration->mute());
}

// Levels

HYAudioMeterValues HYAudioGraph::levelMeterAverageForSource(const Ref<HYAudioSource>& source, uint32_t mix,
                                                            uint64_t tap) const {
    const auto subgraph = source ? sources_->subgraphOf(source) : nullptr;
    const auto levels = subgraph ? subgraph->audioLevelsAtTapPosition(tap) : std::nullopt;
    if (!levels || levels->channelCount < 2) return {};
    const auto configuration = configurationForMix(mix);
    const float volume = configuration ? configuration->effectiveVolumeForSource(source) : 0;
    const auto gain = float(source->audioState().gain);
    const auto level = [&](const HYAudioLevels::Values& measured) {
        HYAudioMeterValues::Stereo heard{measured[0], measured[1]}, own = heard;
        HYAudioDSP_DecibelsScaled(heard, volume);
        HYAudioDSP_DecibelsScaled(own, gain);
        return HYAudioMeterValues::Level{heard, own};
    };
    return {.filteredPeak = level(levels->filteredPeak), .peak = level(levels->peak), .rms = level(levels->rms)};
}

HYAudioMeterValues HYAudioGraph::outputLevelsAverageForMix(uint32_t mix) const {
    HYAudioMeterValues values;
    const auto levels = configurationForMix(mix) ? renderer_->levels(mix) : std::nullopt;
    if (levels) values.filteredPeak.heard = {levels->filteredPeak[0], levels->filteredPeak[1]};
    return values;
}

// Reading

std::shared_ptr<HYAudioRingBuffer> HYAudioGraph::ringBufferForMix(uint32_t mix) const {
    const auto ring = mixes_->ring(mix);
    if (!ring) return nullptr;
    const auto users = renderer_->users();
    users->add();
    return {ring.get(), [ring, users](HYAudioRingBuffer*) { users->remove(); }};
}

std::shared_ptr<const MixClock> HYAudioGraph::mixClock() const {
    return renderer_->clock();
}

int32_t HYAudioGraph::fillAudioBufferList(const AudioBufferList& list, const AudioStreamDescription* format,
                                          uint32_t mix, uint64_t recordingStartHostTime, uint64_t sampleOffset,
                                          uint32_t sampleCount, double maxFetchTime) const {
    return MixFetch(ringBufferForMix(mix), *renderer_->clock(), sampleRate_)
        .fill(list, format, recordingStartHostTime, sampleOffset, sampleCount, maxFetchTime);
}

bool HYAudioGraph::startRecording() {
    renderer_->users()->add();
    ++recordingCounter_;
    return true;
}

void HYAudioGraph::stopRecording() {
    int readers = recordingCounter_;
    while (readers > 0 && !recordingCounter_.compare_exchange_weak(readers, readers - 1)) {
    }
    if (readers > 0) renderer_->users()->remove();
}

void HYAudioGraph::setRealtimeOutputs(std::vector<std::shared_ptr<RealtimeMixOutput>> outputs) {
    renderer_->setOutputs(std::move(outputs));
}

} // namespace vela
