#include "app/core/outputs/providers/HYAudioProvider.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/providers/ProviderUndo.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/WeakList.h"

namespace vela {

namespace {

using Keys = HYAudioProviderSettingsKeys;

QVariantMap recordOf(ConfigurationType type) {
    return {{Keys::audioMixType, stringForConfigurationType(type)}};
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
    selectUsualMix();
    allProviders().add(refOf(this));
}

QList<Ref<HYAudioProvider>> HYAudioProvider::usersOf(const HYAudioMixConfiguration& mix) {
    QList<Ref<HYAudioProvider>> users;
    for (const auto& each : allProviders().all())
        if (each->mixConfiguration().get() == &mix) users.append(each);
    return users;
}

Ref<HYAudioGraph> HYAudioProvider::audioEngine() const {
    const auto show = document_.lock();
    return show ? show->audioMixer : nullptr;
}

// ---- The choice

void HYAudioProvider::selectAudioMix(uint32_t bus) {
    const auto engine = audioEngine();
    const auto mix = engine ? engine->configurationForMix(bus) : nullptr;
    if (mix && mix == mixMinus) {
        choice_ = recordOf(ConfigurationType::MixMinus);
    } else if (mix || bus == 0) {
        QVariantMap record = recordOf(bus == 0 ? ConfigurationType::MasterMix : ConfigurationType::CustomMix);
        if (mix) record[Keys::selectedAudioMix] = mix->identifier();
        choice_ = record;
    } else {
        choice_ = QVariantMap{{Keys::selectedAudioMix, qint64(HYAudioNoMix)}};
    }
}

void HYAudioProvider::selectSoloSource(const QString& identifier) {
    QVariantMap record = recordOf(ConfigurationType::SoloSource);
    record[Keys::audioSourceIdentifierKey] = identifier;
    choice_ = record;
}

void HYAudioProvider::changeWithUndo(const std::function<void()>& change) {
    changeProviderWithUndo(*this, QStringLiteral("Change Audio Mix"), change);
}

void HYAudioProvider::restoreWithDictionary(const QVariantMap& record) {
    const auto type = stringValue(record[Keys::audioMixType]);
    // Older records have the mix's number, which another mix may get.
    const auto bus = integerValue(record[Keys::selectedAudioMix]);
    if (bus && !type && !record.contains(Keys::audioSourceIdentifierKey)) return selectAudioMix(uint32_t(*bus));
    if (type == QStringLiteral("Undefined") || type == QStringLiteral("None")) return;
    choice_ = record;
}

bool HYAudioProvider::isNone() const {
    const QVariantMap record = choice_;
    return !record.contains(Keys::audioMixType) && !record.contains(Keys::audioSourceIdentifierKey);
}

QString HYAudioProvider::chosenSource() const {
    return choice_().value(Keys::audioSourceIdentifierKey).toString();
}

bool HYAudioProvider::isMissing() const {
    if (!chosenSource().isEmpty()) return !soloMix_;
    const QVariantMap record = choice_;
    const auto mix = mixConfiguration();
    return record[Keys::audioMixType] == stringForConfigurationType(ConfigurationType::CustomMix) &&
           !(mix && mix->identifier() == record[Keys::selectedAudioMix]);
}

// ---- What it means

Ref<HYAudioMixConfiguration> HYAudioProvider::chosenMix() const {
    const auto engine = audioEngine();
    if (!engine || isNone()) return nullptr;
    const QVariantMap record = choice_;
    const auto program = engine->masterMixConfiguration();
    if (record[Keys::audioMixType] == stringForConfigurationType(ConfigurationType::MasterMix)) return program;
    if (const auto mix = engine->configurationForIdentifier(record[Keys::selectedAudioMix].toString())) return mix;
    return mixMinus ? mixMinus : program;
}

void HYAudioProvider::lookUp() {
    const auto show = document_.lock();
    const auto sources = show ? show->sourceRepository : nullptr;
    if (sources && !sourcesToken_)
        sourcesToken_ = NotificationCenter::shared().observe(
            this, HYSourceRepositorySourceMenuesNeedsUpdateNotification, sources.get(), [this](Notification&) {
                // What runs keeps what it has. A source that undo has made anew is still the same to it.
                if (!isActivated_ || (soloMix_ && sourceToPlayAlone())) lookUp();
            });
    play(sourceToPlayAlone(), chosenMix());
}

Ref<AudibleSource> HYAudioProvider::sourceToPlayAlone() const {
    const auto show = document_.lock();
    const auto sources = show ? show->sourceRepository : nullptr;
    return sources ? AudibleSource::audioSourceOf(sources->sourceForIdentifier(chosenSource())) : nullptr;
}

void HYAudioProvider::cleanUp() {
    sourcesToken_.reset();
    play(nullptr, nullptr);
}

// The new mix begins before the former ends, so that a consumer always has one to read.
void HYAudioProvider::play(const Ref<AudibleSource>& source, const Ref<HYAudioMixConfiguration>& otherwise) {
    const auto formerSource = soloSource_.lock();
    if (source && source == formerSource) return;
    const auto formerMix = std::exchange(soloMix_, source ? makeMixFor(source) : nullptr);
    soloSource_ = soloMix_ ? source : nullptr;
    follow(soloMix_ ? soloMix_ : otherwise);
    if (formerSource) {
        formerSource->updateTallyState(HYTallyStateOff, this);
        formerSource->deactivateForRenderingTarget(HYRenderingTargetProgram);
    }
    // Not emptied first: a mix without a solo source plays all sources.
    if (const auto engine = audioEngine(); engine && formerMix) engine->destroyMixConfiguration(formerMix);
}

Ref<HYAudioMixConfiguration> HYAudioProvider::makeMixFor(const Ref<AudibleSource>& source) {
    const auto show = document_.lock();
    const auto mix = show && show->audioMixer ? show->audioMixer->createMix() : nullptr;
    if (!mix) return nullptr;
    source->activateForRenderingTarget(HYRenderingTargetProgram);
    source->updateTallyState(isActivated_ ? HYTallyStateProgram : HYTallyStateInUse, this);
    source->cycleWithLayerTime(show->masterRenderTime, 1.0 / 60);
    mix->setSoloSource(source);
    return mix;
}

void HYAudioProvider::follow(const Ref<HYAudioMixConfiguration>& mix) {
    if (mix == mixConfiguration()) return;
    mixToken_.reset();
    if (mix)
        mixToken_ = mix->mixID.observe(this, [this](uint32_t now) {
            if (now == HYAudioNoMix) mixWasDeleted();
        });
    Notices notices;
    audioMix.set(mix ? mix->mixID() : HYAudioNoMix, notices);
    mixConfiguration.set(mix, notices);
    notices.deliver();
}

// Who deletes a mix ends the choice of it. One that is read anew keeps its identifier.
void HYAudioProvider::mixWasDeleted() {
    const bool wasChosen = !isMissing();
    lookUp();
    if (wasChosen && isMissing()) selectUsualMix();
}

// ---- For the chooser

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

// ---- Running

void HYAudioProvider::startAudioProvider() {
    isActivated_ = true;
    updateTally();
}

void HYAudioProvider::stopAudioProvider() {
    isActivated_ = false;
    updateTally();
    if (sourcesToken_) lookUp(); // sources may have come and gone meanwhile
}

void HYAudioProvider::updateTally() {
    if (const auto source = soloSource_.lock())
        source->updateTallyState(isActivated_ ? HYTallyStateProgram : HYTallyStateInUse, this);
}

} // namespace vela
