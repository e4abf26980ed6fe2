#include "app/core/outputs/providers/HYAudioProvider.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/providers/ProviderUndo.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"
#include "platform/object/WeakList.h"

namespace vela {

namespace {

using Keys = HYAudioProviderSettingsKeys;

bool isUnknown(ConfigurationType type) {
    return type == ConfigurationType::Undefined || type == ConfigurationType::None;
}

ConfigurationType guessedType(const HYAudioMixConfiguration& mix) {
    if (mix.isPersisted())
        return mix.isMasterMixConfiguration() ? ConfigurationType::MasterMix : ConfigurationType::CustomMix;
    return mix.soloSource() ? ConfigurationType::SoloSource : ConfigurationType::MixMinus;
}

WeakList<HYAudioProvider>& allProviders() {
    static auto& providers = *new WeakList<HYAudioProvider>;
    return providers;
}

} // namespace

HYAudioProvider::HYAudioProvider(const Ref<Show>& document, const Ref<HYAudioMixConfiguration>& mixMinus)
    : mixMinus(mixMinus), document_(document) {}

void HYAudioProvider::setup() {
    if (mixMinus) mixMinus->title = QStringLiteral("Program Mix (Mix-Minus)");
    choose(firstChoice());
    allProviders().add(refOf(this));
}

bool HYAudioProvider::isInUse(const HYAudioMixConfiguration& mix) {
    return std::ranges::any_of(allProviders().all(),
                               [&](const auto& each) { return each->mixConfiguration().get() == &mix; });
}

Ref<HYAudioGraph> HYAudioProvider::audioEngine() const {
    const auto show = document_.lock();
    return show ? show->audioMixer : nullptr;
}

bool HYAudioProvider::isSoloSource() const {
    const auto mix = mixConfiguration();
    return mix && mix == soloAudioMixConfiguration_();
}

void HYAudioProvider::choose(uint32_t bus) {
    const auto engine = audioEngine();
    const auto mix = engine ? engine->configurationForMix(bus) : nullptr;
    mixToken_.reset();
    playedMix_ = mix ? bus : HYAudioNoMix;
    if (mix) {
        mix->configurationType = guessedType(*mix);
        mixToken_ = mix->mixID.observe(this, [this](uint32_t now) {
            playedMix_ = now;
            if (now == HYAudioNoMix) mixWasDeleted();
        });
    }
    mixConfiguration = mix;
    audioMix = bus;
}

// At once for a recording that runs. The rest is for later, since whoever deletes the mix may choose another.
void HYAudioProvider::mixWasDeleted() {
    mixConfiguration = nullptr;
    playedMix_ = firstChoice();
    Queue::main().async([weak = weakOf(this)] {
        const auto self = weak.lock();
        if (self && !self->mixConfiguration() && self->audioMix() != HYAudioNoMix)
            self->selectAudioMix(self->firstChoice());
    });
}

void HYAudioProvider::selectAudioMix(uint32_t mix) {
    uninstallSoloAudioMixConfiguration();
    choose(mix);
}

void HYAudioProvider::changeWithUndo(const std::function<void()>& change) {
    changeProviderWithUndo(*this, QStringLiteral("Change Audio Mix"), change);
}

void HYAudioProvider::selectSoloSource(const QString& identifier) {
    uninstallSoloAudioMixConfiguration();
    const auto show = document_.lock();
    const auto found =
        show && show->sourceRepository ? show->sourceRepository->sourceForIdentifier(identifier) : nullptr;
    const auto source = AudibleSource::audioSourceOf(found);
    const auto mix = source && show->audioMixer ? show->audioMixer->createMix() : nullptr;
    audioSourceIdentifier = identifier;
    if (!mix) return;

    mix->isPersisted = false;
    soloAudioMixConfiguration_ = mix;
    soloSource_ = source;
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    updateTally();
    source->cycleWithLayerTime(show->masterRenderTime, 1.0 / 60);
    mix->setSoloSource(source);
    choose(mix->mixID);
}

void HYAudioProvider::uninstallSoloAudioMixConfiguration() {
    if (const auto source = std::exchange(soloSource_, {}).lock()) {
        source->updateTallyState(HYTallyStateOff, this);
        source->deactivateForRenderingTarget(HYRenderingTargetProgram);
    }
    if (!audioSourceIdentifier().isNull()) audioSourceIdentifier = QString();
    const auto mix = soloAudioMixConfiguration_();
    if (!mix) return;
    // Not emptied first: a mix without a solo source plays all sources.
    if (const auto engine = audioEngine()) engine->destroyMixConfiguration(mix);
    soloAudioMixConfiguration_ = nullptr;
}

// A film is heard only while a layer plays it.
bool HYAudioProvider::isOfferedAlone(const HYSource& source) {
    const auto* audible = dynamic_cast<const HYAudioSource*>(&source);
    return audible && source.hasAudio() && !source.hideFromSourceRepository() &&
           audible->audioInputKind() != AudioInputKind::Movie;
}

bool HYAudioProvider::allowsDeletion(uint32_t mix) const {
    const auto engine = audioEngine();
    return engine && mix != engine->masterMixID() && !(mixMinus && mixMinus->mixID() == mix);
}

void HYAudioProvider::startAudioProvider() {
    isActivated_ = true;
    updateTally();
}

void HYAudioProvider::stopAudioProvider() {
    isActivated_ = false;
    updateTally();
}

void HYAudioProvider::updateTally() {
    if (const auto source = soloSource_.lock())
        source->updateTallyState(isActivated_ ? HYTallyStateProgram : HYTallyStateInUse, this);
}

QVariantMap HYAudioProvider::dictionaryRepresentation() const {
    const auto mix = mixConfiguration();
    if (!mix) return {{Keys::selectedAudioMix, qint64(HYAudioNoMix)}};
    const auto type = isUnknown(mix->configurationType) ? guessedType(*mix) : mix->configurationType();
    QVariantMap record{{Keys::audioMixType, stringForConfigurationType(type)}};
    if (type == ConfigurationType::MasterMix || type == ConfigurationType::CustomMix)
        record[Keys::selectedAudioMix] = mix->identifier();
    else if (type == ConfigurationType::SoloSource && !audioSourceIdentifier().isEmpty())
        record[Keys::audioSourceIdentifierKey] = audioSourceIdentifier();
    return record;
}

void HYAudioProvider::restoreWithDictionary(const QVariantMap& record) {
    const auto typeName = stringValue(record[Keys::audioMixType]);
    if (!typeName) return restoreOlderRecord(record);

    const ConfigurationType type = configurationTypeForString(*typeName);
    const auto mix = stringValue(record[Keys::selectedAudioMix]);
    const auto source = stringValue(record[Keys::audioSourceIdentifierKey]);
    const auto engine = audioEngine();
    if (isUnknown(type)) {
        if (const auto current = mixConfiguration()) current->configurationType = type;
    } else if (mix && engine) {
        selectAudioMix(engine->mixConfigurationIDForIdentifier(*mix));
    } else if (type == ConfigurationType::MixMinus) {
        selectAudioMix(firstChoice());
    } else if (type == ConfigurationType::SoloSource && source) {
        selectSoloSource(*source);
    }
}

void HYAudioProvider::restoreOlderRecord(const QVariantMap& record) {
    if (const auto source = stringValue(record[Keys::audioSourceIdentifierKey])) return selectSoloSource(*source);
    selectAudioMix(uint32_t(integerValue(record[Keys::selectedAudioMix]).value_or(HYAudioNoMix)));
}

} // namespace vela
