#include "app/core/sources/AudibleSource.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/show/Show.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

namespace vela {

static std::optional<double> gainValue(const QVariant& value) {
    const auto number = doubleValue(value);
    if (!number || std::isnan(*number)) return std::nullopt;
    return std::clamp(*number, 0.0, AudibleSource::gainMax);
}

AudibleSource::AudibleSource(const Ref<Show>& show) : HYSource(show) {}
AudibleSource::~AudibleSource() = default;

void AudibleSource::setup() {
    HYSource::setup();
    gainObservation_ = observe(this, gainActive.name(), New | Old, [this](const Change& change) {
        if (change.value<bool>() != change.old<bool>()) gainActiveDidChange(change.value<bool>());
    });
}

void AudibleSource::cleanup() {
    HYSource::cleanup();
    disconnectFromMixer();
}

Ref<AudibleSource> AudibleSource::audioSourceOf(const Ref<RenderedSource>& source) {
    auto audible = std::dynamic_pointer_cast<AudibleSource>(source);
    return audible && audible->isAudioSource() ? audible : nullptr;
}

Ref<AudibleSource> AudibleSource::self() const {
    return refOf(const_cast<AudibleSource*>(this));
}

// ---- The mixer

Ref<HYAudioGraph> AudibleSource::audioEngine() const {
    const auto show = this->show();
    return show ? show->audioMixer : nullptr;
}

HYAudioSource::AudioState AudibleSource::audioState() const {
    return {identifier(), volume(), gain(), muted()};
}

void AudibleSource::connectToMixer() {
    std::lock_guard lock(mixerMutex_);
    const auto engine = audioEngine();
    if (!engine || subgraph() || isCleanedUp()) return;
    engine->sources().connect(self());
    if (!layers_.isEmpty()) unmuteInMixer(*engine);
}

void AudibleSource::disconnectFromMixer() {
    std::lock_guard lock(mixerMutex_);
    const auto engine = audioEngine();
    if (!engine || !isAudioSource()) return;
    engine->sources().disconnect(self());
    muted = true;
}

// The engine counts, so it is told only of changes.
void AudibleSource::unmuteInMixer(HYAudioGraph& engine) {
    if (muted()) muted = !engine.sources().unmute(self());
    updateVolume();
}

bool AudibleSource::unmuteLayer(const Ref<AudioLayer>& layer) {
    std::lock_guard lock(mixerMutex_);
    layers_.add(layer);
    const auto engine = audioEngine();
    if (!engine || layers_.isEmpty()) {
        logMessage(QStringLiteral("ERROR when trying to add layer %1 for layer count %2, %3:%4")
                       .arg(layer ? layer->audioState().identifier : QStringLiteral("(null)"),
                            QString::number(layers_.all().size()), QLatin1String(__FILE__), QString::number(__LINE__)));
        return false;
    }
    if (!layerObservation_)
        layerObservation_ = NotificationCenter::shared().observe(
            this, HYLayerChangeNotification, nullptr, [this](Notification& notification) {
                const QVariant change = notification.userInfo.value(HYLayerChangeNotificationChange);
                if (change != "userControlVolume" && change != "compositionVolume") return;
                if (layers_.all().contains(std::dynamic_pointer_cast<AudioLayer>(notification.sender))) updateVolume();
            });
    unmuteInMixer(*engine);
    return !muted();
}

bool AudibleSource::muteLayer(const Ref<AudioLayer>& layer) {
    if (!layer) {
        logMessage(QStringLiteral("ERROR when trying to remove layer (null), %1:%2")
                       .arg(QLatin1String(__FILE__), QString::number(__LINE__)));
        return false;
    }
    std::lock_guard lock(mixerMutex_);
    layers_.remove(layer.get());
    bool isDone = !layers_.isEmpty();
    if (!isDone) {
        layerObservation_.reset();
        const auto engine = audioEngine();
        isDone = engine && !muted() && engine->sources().mute(self());
        muted = true;
    }
    updateVolume();
    return isDone;
}

double AudibleSource::highestLiveLayerVolume() const {
    double highest = 0;
    for (const auto& layer : layers_.all())
        if (const auto state = layer->audioState(); isOnAir(state.liveState))
            highest = std::max(highest, double(state.userControlVolume) * state.compositionVolume * state.share);
    return highest;
}

void AudibleSource::updateVolume() {
    std::lock_guard lock(mixerMutex_);
    volume = highestLiveLayerVolume();
    if (const auto engine = subgraph() ? audioEngine() : nullptr) engine->sources().updateVolume(self());
}

void AudibleSource::gainActiveDidChange(bool isActive) {
    if (!isActive) gainStorage = gain();
    gain = isActive ? gainStorage() : 1.0;
}

// ---- Levels

HYAudioMeterValues AudibleSource::levelMeterAverage() const {
    const auto engine = audioEngine();
    if (!engine || !subgraph() || !engine->isRunning()) return {};
    return engine->levelMeterAverageForSource(self(), engine->masterMixID(), HYAudioSubgraph::InputTap);
}

HYAudioMeterValues AudibleSource::levelMeterAverageForMasterMix() const {
    const auto engine = audioEngine();
    return engine ? levelMeterAverageForMix(engine->masterMixID()) : HYAudioMeterValues();
}

HYAudioMeterValues AudibleSource::levelMeterAverageForMix(uint32_t mix) const {
    const auto engine = audioEngine();
    if (!engine || !subgraph()) return {};
    return engine->levelMeterAverageForSource(self(), mix, HYAudioSubgraph::EffectsTap);
}

std::optional<HYAudioMeterValues> AudibleSource::meterValues() const {
    return isAudioSource() ? std::optional(levelMeterAverage()) : std::nullopt;
}

// ---- Buffers

Ref<HYAudioDataProvider> AudibleSource::audioDataProvider() const {
    return self();
}

void AudibleSource::addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) {
    audioDelegates_.add(delegate);
}

void AudibleSource::removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) {
    std::lock_guard lock(deliveryMutex_);
    audioDelegates_.remove(delegate);
}

void AudibleSource::deliverAudio(const SampleBufferRef& buffer) {
    std::lock_guard lock(deliveryMutex_);
    for (const auto& delegate : audioDelegates_.all()) delegate->providerDidOutputAudioSampleBuffer(*this, buffer);
}

// ---- Saving, undo, remote control

Result<void> AudibleSource::setupWithProperties(const QVariantMap& properties) {
    if (auto result = HYSource::setupWithProperties(properties); !result || !isAudioSource()) return result;
    if (const auto stored = boolValue(properties.value("gainActive"))) gainActive = *stored;
    if (const auto stored = gainValue(properties.value("gainStorage"))) gainStorage = *stored;
    if (const auto stored = gainValue(properties.value("gain"))) gain = gainActive() ? *stored : 1.0;
    return {};
}

QVariantMap AudibleSource::dictionaryRepresentation() const {
    QVariantMap dictionary = HYSource::dictionaryRepresentation();
    if (isAudioSource())
        dictionary.insert({{"gain", gain()}, {"gainActive", gainActive()}, {"gainStorage", gainStorage()}});
    return dictionary;
}

QMap<QString, QString> AudibleSource::undoablePropertiesAndActionNames() const {
    auto names = HYSource::undoablePropertiesAndActionNames();
    if (isAudioSource())
        names.insert({{"gain", "UndoActionAudioSourceGain"}, {"gainActive", "UndoActionAudioSourceGainActive"}});
    return names;
}

void AudibleSource::updateWithAPIData(const QVariantMap& attributes) {
    HYSource::updateWithAPIData(attributes);
    const auto given = isAudioSource() ? gainValue(attributes.value("gain")) : std::nullopt;
    if (!given) return;
    if (!gainActive()) gainActive = true;
    gain = *given;
}

} // namespace vela
