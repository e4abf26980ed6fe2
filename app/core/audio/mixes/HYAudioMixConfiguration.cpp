#include "app/core/audio/mixes/HYAudioMixConfiguration.h"

#include "app/core/audio/graph/AudioLog.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/units/AudioUnitParameterView.h"
#include "app/core/interfaces/HYAudioSource.h"
#include "platform/object/ListController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

#include <QUuid>
#include <cmath>

namespace vela {

using Delegate = HYAudioMixConfigurationDelegate;

namespace {

constexpr std::array TypeNames{"MasterMix", "CustomMix", "MixMinus", "SoloSource", "Undefined", "None"};

QString defaultTitle(uint32_t mixID) {
    return QStringLiteral("Audio Mix %1").arg(mixID);
}

} // namespace

ConfigurationType configurationTypeForString(const QString& name) {
    for (size_t i = 0; i < TypeNames.size(); ++i)
        if (name == QLatin1String(TypeNames[i])) return ConfigurationType(i);
    return ConfigurationType::None;
}

QString stringForConfigurationType(ConfigurationType type) {
    const auto index = size_t(type);
    return QString::fromLatin1(index < TypeNames.size() ? TypeNames[index] : TypeNames.back());
}

HYAudioMixConfiguration::HYAudioMixConfiguration(const Ref<HYAudioGraph>& audioEngine,
                                                 const Ref<ListController>& layersController, uint32_t mixID)
    : mixID{this, "mixID", mixID},
      identifier{this, "identifier",
                 audioEngine->contextIdentifier() + '-' + QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper()},
      title{this, "title", defaultTitle(mixID)},
      audioEngine_(audioEngine),
      layersController_(layersController),
      delegateQueue_(instanceName("delegateQueue")) {}

void HYAudioMixConfiguration::setup() {
    const auto tellOutputVolume = [this](const auto&) {
        if (const auto engine = audioEngine_.lock()) engine->outputVolumeChangedForMixConfiguration(refOf(this));
    };
    const auto post = [this](const QString& name) {
        Queue::main().async([self = refOf(this), name] { NotificationCenter::shared().post(name, self.get()); });
    };
    observations_.push_back(outputVolume.observe(this, tellOutputVolume));
    observations_.push_back(followsMasterMixOutputVolume.observe(this, tellOutputVolume));
    observations_.push_back(
        title.observe(this, [post](const auto&) { post(HYAudioMixConfigurationTitleChangedNotification); }));
    const auto unmute = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->mute = false;
    };
    observations_.push_back(mute.observe(this, [this, post, unmute](bool isMute) {
        troubles->tell("mute", {.text = isMute ? "The mix is muted" : "", .remedy = "Unmute", .mend = unmute});
        if (const auto engine = audioEngine_.lock()) engine->muteChangedForMixConfiguration(refOf(this));
        post(HYAudioMixConfigurationMuteChangedNotification);
    }));
    observations_.push_back(observe(this, followsMasterMixLayerVolumes.name(), New | Old, [this](const Change& change) {
        if (change.value<bool>() != change.old<bool>()) exchangeVolumes(change.value<bool>());
    }));
    observations_.push_back(NotificationCenter::shared().observe(
        this, HYLayerChangeNotification, nullptr, [this](const Notification& notification) {
            if (notification.userInfo.value(HYLayerChangeNotificationChange) == "userControlVolume")
                layerChanged(notification.sender);
        }));
    if (layersController_)
        observations_.push_back(layersController_->arrangedObjects.observe(
            this, [this](const auto&) { updateLayers(); }, New | Initial));
}

void HYAudioMixConfiguration::cleanup() {
    if (cleanedUp_.exchange(true)) return;
    observations_.clear();
    std::lock_guard rowsLock(rowsMutex_);
    rowObservations_.clear();
    for (const auto& row : layerRepresentations()) notifyDelegates(row->layer(), Delegate::LayerRemoved);
    {
        std::lock_guard lock(stateMutex_);
        rows_ = std::make_shared<Rows>();
        minusSources_.clear();
    }
    delegates_.clear();
    layerRepresentations.clear();
    mixID = HYAudioNoMix;
}

bool HYAudioMixConfiguration::isMasterMixConfiguration() const {
    const auto engine = audioEngine_.lock();
    return engine && mixID() == engine->masterMixID();
}

void HYAudioMixConfiguration::tellEngine(const Ref<HYAudioSource>& source) {
    if (const auto engine = audioEngine_.lock()) engine->mixConfigurationChangedForSource(refOf(this), source);
}

// Sources

void HYAudioMixConfiguration::addMinusSource(const Ref<HYAudioSource>& source) {
    if (!source) return;
    {
        std::lock_guard lock(stateMutex_);
        minusSources_.insert(source->audioState().identifier);
    }
    tellEngine(source);
}

void HYAudioMixConfiguration::removeMinusSource(const Ref<HYAudioSource>& source) {
    if (!source) return;
    {
        std::lock_guard lock(stateMutex_);
        minusSources_.remove(source->audioState().identifier);
    }
    tellEngine(source);
}

QSet<QString> HYAudioMixConfiguration::minusSourceIdentifiers() const {
    std::lock_guard lock(stateMutex_);
    return minusSources_;
}

void HYAudioMixConfiguration::setSoloSource(const Ref<HYAudioSource>& source) {
    {
        std::lock_guard lock(stateMutex_);
        soloSource_ = source;
        isSolo_ = source != nullptr;
    }
    tellEngine(nullptr);
}

Ref<HYAudioSource> HYAudioMixConfiguration::soloSource() const {
    std::lock_guard lock(stateMutex_);
    return soloSource_.lock();
}

float HYAudioMixConfiguration::effectiveVolumeForSources(const std::vector<Ref<HYAudioSource>>& sources) const {
    float power = 0, loudest = 0;
    for (const auto& source : sources) {
        const auto [now, whole] = volumesOfSource(source);
        power += now * now;
        loudest = std::max(loudest, whole);
    }
    return std::min(std::sqrt(power), loudest);
}

std::pair<float, float> HYAudioMixConfiguration::volumesOfSource(const Ref<HYAudioSource>& source) const {
    if (!source) return {};
    const auto state = source->audioState();
    if (state.gain == 0) return {};
    std::shared_ptr<const Rows> rows;
    {
        std::lock_guard lock(stateMutex_);
        const bool isAlone = isSolo_ && isSameObject(soloSource_, Weak<HYAudioSource>(source));
        if (isAlone) return {float(state.gain), float(state.gain)};
        if (isSolo_ || minusSources_.contains(state.identifier)) return {};
        rows = rows_;
    }
    float now = 0, whole = 0;
    const bool anySolo = soloActive();
    for (const auto& layer : source->connectedLayers()) {
        const auto heard = layer->audioState();
        const auto found = rows->find(heard.identifier);
        if (found == rows->end() || !isOnAir(heard.liveState)) continue;
        const Row& row = *found->second;
        if (!row.solo() && (row.mute() || anySolo)) continue;
        const float volume = heard.compositionVolume * float(row.volume());
        whole = std::max(whole, volume);
        now = std::max(now, volume * heard.share);
    }
    return {float(state.gain * double(now)), float(state.gain * double(whole))};
}

// Layers

Ref<HYAudioMixConfigurationLayerRepresentation> HYAudioMixConfiguration::rowFor(const QString& layerIdentifier) const {
    std::lock_guard lock(stateMutex_);
    const auto found = rows_->find(layerIdentifier);
    return found == rows_->end() ? nullptr : found->second;
}

Ref<AudioLayer> HYAudioMixConfiguration::layerForRepresentation(const Ref<Row>& row) const {
    return row && rowFor(row->layerIdentifier()) ? row->layer() : nullptr;
}

Ref<HYAudioMixConfigurationLayerRepresentation>
HYAudioMixConfiguration::representationForLayer(const Ref<AudioLayer>& layer) const {
    const auto row = layer ? rowFor(layer->audioState().identifier) : nullptr;
    return row && row->layer() == layer ? row : nullptr;
}

// Rows of layers that stay are kept, so that nothing is cut off for a moment.
void HYAudioMixConfiguration::updateLayers() {
    if (suspressUpdates_ || cleanedUp_ || !layersController_) return;
    std::lock_guard rowsLock(rowsMutex_);
    const auto before = rows_;
    auto now = std::make_shared<Rows>();
    QList<Ref<Row>> list;
    std::vector<Ref<AudioLayer>> added, removed;
    for (const auto& object : layersController_->arrangedObjects()) {
        const auto layer = std::dynamic_pointer_cast<AudioLayer>(object);
        const auto state = layer ? layer->audioState() : AudioLayer::AudioState();
        if (!state.canHaveAudio || now->contains(state.identifier)) continue;
        const auto known = before->find(state.identifier);
        const bool isKnown = known != before->end() && known->second->layer() == layer;
        const auto row = isKnown ? known->second : make<Row>(layer);
        if (!isKnown) added.push_back(layer);
        now->emplace(state.identifier, row);
        list.append(row);
    }
    for (const auto& [identifier, row] : *before) {
        if (const auto kept = now->find(identifier); kept != now->end() && kept->second == row) continue;
        removedRows_[identifier] = row->dictionaryRepresentation();
        rowObservations_.erase(identifier);
        if (const auto layer = row->layer()) removed.push_back(layer);
    }
    {
        std::lock_guard lock(stateMutex_);
        rows_ = now;
    }
    layerRepresentations = list;
    restoreRows();
    for (const auto& row : list)
        if (!rowObservations_.contains(row->layerIdentifier())) observeRow(row);
    updateSoloActive();
    tellEngine(nullptr);
    for (const auto& layer : removed) notifyDelegates(layer, Delegate::LayerRemoved);
    for (const auto& layer : added) notifyDelegates(layer, Delegate::LayerAdded);
}

void HYAudioMixConfiguration::restoreRows() {
    for (const auto& row : layerRepresentations())
        for (auto* kept : {&awaitedRows_, &removedRows_})
            if (const auto record = kept->extract(row->layerIdentifier())) row->restoreWithDictionary(record.mapped());
}

void HYAudioMixConfiguration::layerWillBeCopied(const QString& identifier, const QString& copyIdentifier) {
    const auto row = rowFor(identifier);
    if (!row) return;
    QVariantMap record = row->dictionaryRepresentation();
    record["layerIdentifier"] = copyIdentifier;
    std::lock_guard rowsLock(rowsMutex_);
    removedRows_[copyIdentifier] = record;
}

void HYAudioMixConfiguration::observeRow(const Ref<Row>& row) {
    auto& tokens = rowObservations_[row->layerIdentifier()];
    const Weak<Row> weak = row;
    tokens.push_back(row->mute.observe(this, [this, weak](const auto&) {
        const auto layer = layerForRepresentation(weak.lock());
        if (!layer) return;
        tellEngine(layer->connectedAudioSource());
        notifyDelegates(layer, Delegate::MuteChanged);
    }));
    tokens.push_back(row->solo.observe(this, [this, weak](const auto&) {
        updateSoloActive();
        tellEngine(nullptr);
        if (const auto layer = layerForRepresentation(weak.lock())) notifyDelegates(layer, Delegate::SoloChanged);
    }));
    tokens.push_back(row->volume.observe(this, [this, weak](const auto&) {
        const auto layer = layerForRepresentation(weak.lock());
        if (!layer) return;
        updateVolume(weak.lock());
        notifyDelegates(layer, Delegate::VolumeChanged);
    }));
    updateVolume(row);
}

void HYAudioMixConfiguration::layerChanged(const Ref<Object>& object) {
    const auto layer = std::dynamic_pointer_cast<AudioLayer>(object);
    const auto row = representationForLayer(layer);
    if (!row) return;
    const double volume = double(layer->audioState().userControlVolume);
    if ((followsMasterMixLayerVolumes() || isMasterMixConfiguration()) && row->volume() != volume) row->volume = volume;
}

// The master mix's rows drive the layers' own volumes; the rows of a mix that follows them cannot differ.
void HYAudioMixConfiguration::updateVolume(const Ref<Row>& row) {
    const auto layer = layerForRepresentation(row);
    if (!layer) return;
    const float own = layer->audioState().userControlVolume;
    if (float(row->volume()) != own) {
        if (isMasterMixConfiguration())
            dispatch_async_to_main_if_needed([layer, row] { layer->setUserControlVolume(float(row->volume())); });
        else if (followsMasterMixLayerVolumes())
            row->volume = double(own); // comes back here
    }
    tellEngine(layer->connectedAudioSource());
}

// Volumes that follow the program by mistake, or for a moment, leave the mix's own as they were.
void HYAudioMixConfiguration::exchangeVolumes(bool areOfProgram) {
    std::lock_guard rowsLock(rowsMutex_);
    const auto own = std::exchange(ownVolumes_, {});
    for (const auto& row : layerRepresentations()) {
        const auto known = own.find(row->layerIdentifier());
        if (areOfProgram)
            ownVolumes_[row->layerIdentifier()] = row->volume();
        else if (known != own.end())
            row->volume = known->second;
        updateVolume(row);
    }
}

void HYAudioMixConfiguration::updateSoloActive() {
    const auto rows = layerRepresentations();
    const bool isActive = std::any_of(rows.begin(), rows.end(), [](const auto& row) { return row->solo(); });
    if (soloActive() != isActive) soloActive = isActive;
}

// Delegates

void HYAudioMixConfiguration::notifyDelegates(const Ref<AudioLayer>& layer, Delegate::Change change) {
    for (const auto& each : delegates_.all())
        delegateQueue_.async([weak = Weak<Delegate>(each), self = weakOf(this), layer, change] {
            const auto delegate = weak.lock();
            const auto configuration = self.lock();
            if (delegate && configuration) delegate->audioMixConfiguration(configuration, layer, change);
        });
}

// Dynamics

std::shared_ptr<AudioUnit> HYAudioMixConfiguration::dynamicsUnit() const {
    const auto engine = audioEngine_.lock();
    return engine ? engine->dynamicsUnitForMix(mixID()) : nullptr;
}

bool HYAudioMixConfiguration::hasDynamics() const {
    const auto unit = dynamicsUnit();
    bool isBypassed = true;
    if (unit) logAudioError(unit->bypass(isBypassed), "ERROR getting dynamics unit bypass: %1");
    return !isBypassed;
}

void HYAudioMixConfiguration::setDynamicsEffectIsEnabled(bool enabled) {
    const auto unit = dynamicsUnit();
    if (!unit) return;
    willChangeValueForKey("dynamicsEffectIsEnabled");
    logAudioError(unit->setBypass(!enabled), "ERROR setting dynamics unit bypass: %1");
    didChangeValueForKey("dynamicsEffectIsEnabled");
}

QWidget* HYAudioMixConfiguration::dynamicsEffectViewWithSize(const QSize& size) const {
    if (!dynamicsUnit()) return nullptr;
    const auto unitOfNow = [weak = weakOf(this)] {
        const auto self = weak.lock();
        return self ? self->dynamicsUnit() : nullptr;
    };
    return new AudioUnitParameterView(unitOfNow, size);
}

// Storing

QVariantMap HYAudioMixConfiguration::dictionaryRepresentation() const {
    QVariantList rows;
    for (const auto& row : layerRepresentations()) rows.append(row->dictionaryRepresentation());
    {
        std::lock_guard rowsLock(rowsMutex_);
        for (const auto& [layer, row] : awaitedRows_) rows.append(row);
    }
    QVariantMap record{{"identifier", identifier()},
                       {"mixID", mixID()},
                       {"outputVolume", outputVolume()},
                       {"isPersisted", isPersisted()},
                       {"followsMasterMixOutputVolume", followsMasterMixOutputVolume()},
                       {"followsMasterMixLayerVolumes", followsMasterMixLayerVolumes()},
                       {"minusSourceIdentifiers", QStringList(minusSourceIdentifiers().values())},
                       {"title", title()},
                       {"mute", mute()},
                       {"dynamicsEffectIsEnabled", dynamicsEffectIsEnabled()},
                       {"layerRepresentations", rows}};
    if (const auto unit = dynamicsUnit()) record["dynamicsEffectSettings"] = unit->state(title());
    return record;
}

void HYAudioMixConfiguration::restoreFromDictionaryRepresentation(const QVariantMap& record) {
    if (const auto id = fromVariant<QString>(record.value("identifier"))) identifier = *id;
    for (const char* key :
         {"outputVolume", "isPersisted", "followsMasterMixOutputVolume", "followsMasterMixLayerVolumes", "mute"})
        if (isNumericVariant(record.value(key))) setValueForKey(key, record.value(key));
    if (const auto text = fromVariant<QString>(record.value("title"))) title = *text;

    QSet<QString> minus;
    for (const QVariant& entry : record.value("minusSourceIdentifiers").toList())
        if (const auto id = fromVariant<QString>(entry)) minus.insert(*id);
    if (!minus.isEmpty()) {
        std::lock_guard lock(stateMutex_);
        minusSources_ = minus;
    }

    if (const auto enabled = record.value("dynamicsEffectIsEnabled"); isNumericVariant(enabled))
        setDynamicsEffectIsEnabled(enabled.toBool());
    const auto unit = dynamicsUnit();
    if (const auto settings = record.value("dynamicsEffectSettings").toMap(); unit && !settings.isEmpty())
        logAudioError(unit->restoreState(settings), "ERROR restoring dynamics effect: %1");

    std::lock_guard rowsLock(rowsMutex_);
    for (const QVariant& entry : record.value("layerRepresentations").toList()) {
        const QVariantMap row = entry.toMap();
        if (const auto layer = fromVariant<QString>(row.value("layerIdentifier"))) awaitedRows_[*layer] = row;
    }
    restoreRows();
    updateSoloActive();
}

QString HYAudioMixConfiguration::description() const {
    return QStringLiteral("%1 MixID: %2 Output Volume: %3 %4 Layer Representations: %5 Minus Sources: %6%7%8>")
        .arg(Object::description().chopped(1), QString::number(mixID()), QString::number(outputVolume(), 'f', 2),
             soloActive() ? "Solo Active" : "No Solo Active", QString::number(layerRepresentations.size()),
             QString::number(minusSourceIdentifiers().size()),
             followsMasterMixLayerVolumes() ? ", follows master mix layer volumes" : "",
             followsMasterMixOutputVolume() ? ", follows master mix output volume" : "");
}

} // namespace vela
