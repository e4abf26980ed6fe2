#include "app/core/layers/HYVideoLayerSetting.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "libs/foundation/Strings.h"
#include "platform/composition/Composition.h"
#include "platform/composition/PatchDescription.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QColor>

namespace vela {

static const QString nameKey = QStringLiteral("name");

// ---- Making

HYVideoLayerSetting::HYVideoLayerSetting(const Ref<HYVideoLayer>& layer)
    : HYProtocolRenderer(layer->compositionTemplate()) {
    layer_ = layer;
    identifier = UUIDString();
    setCreator(layer->creator());
}

void HYVideoLayerSetting::setup() {
    HYProtocolRenderer::setup();
    clearVideoInputs();
    for (const QString& key : ports().sourceInputKeys) setDefaultSource(layer()->defaultSourceForInputKey(key), key);
    proxyToken_ = patchProxy.observe(this, [this](const Ref<HYQCPatchProxy>& proxy) { observeEditors(proxy); });
    hotKeyToken_ = observe(this, "triggerHotKey", Old | New, [this](const Change& change) {
        const auto before = change.old<NMHotkey>();
        if (before != change.value<NMHotkey>())
            registerUndo([before](HYVideoLayerSetting& found) { found.triggerHotKey = before; },
                         "UndoActionSettingTriggerChange");
    });
}

Ref<HYVideoLayerSetting> HYVideoLayerSetting::withDefaults(const Ref<HYVideoLayer>& layer) {
    auto setting = make<HYVideoLayerSetting>(layer);
    setting->setConstantProtocolInputs();
    for (const QString& key : setting->ports().sourceInputKeys) {
        Ref<RenderedSource> source = layer->defaultSourceForInputKey(key);
        if (!source) source = DocumentSources(*layer->document()).defaultSourceForInputKey(key);
        if (source) setting->setSource(source, key);
    }
    AccountInputs::autoSelectAccountFromDictionary(*setting, {}, setting->creator() != HYSourceOfCreation::Restored);
    setting->autoSelectSourceIfNeeded();
    for (const Reach& call : setting->calls()) call.wasEntered(layer->document()); // its template has them
    return setting;
}

void HYVideoLayerSetting::autoSelectSourceIfNeeded() {
    const QString& key = ports().inputAutoSelectionInputKey;
    if (creator() == HYSourceOfCreation::Restored || !ports().sourceInputKeys.contains(key)) return;
    const bool needsNoPicture = key.endsWith(HYProtocolSuffixTypeAudio) || !acceptedSourcesForInputKey(key).isEmpty();
    const auto fits = [&](const Ref<HYSource>& source) {
        return !source->isApplicationProvided() && !source->isLayerProvided() && !source->hideFromSourceRepository() &&
               acceptsSource(*source, key) && (source->hasVideo() || !source->isKnown() || needsNoPicture);
    };
    // The latest that nobody shows yet: the user has most likely brought it for this layer.
    const auto& repository = *layer()->document()->sourceRepository;
    QList<Ref<HYSource>> sources = repository.sources();
    sources.removeIf(std::not_fn(fits));
    const auto unused = std::find_if(sources.crbegin(), sources.crend(),
                                     [&](const auto& source) { return repository.uses.uses(source).isEmpty(); });
    if (!sources.isEmpty()) setInput({.source = unused == sources.crend() ? sources.last() : *unused}, key);
}

void HYVideoLayerSetting::setConstantProtocolInputs() {
    const auto set = [this](const QString& key, const QVariant& value) {
        if (inputKeys().contains(key)) setValue(value, key);
    };
    set(HYProtocolInputUISnapColor, QColor(255, 204, 0));
    set(HYProtocolInputRuntimeIdentifier, identifier());
    set(HYProtocolInputLayerIdentifier, layer()->identifier());
    set(HYProtocolInputDocumentIdentifier, layer()->document()->identifier());
}

Ref<HYVideoLayerSetting> HYVideoLayerSetting::copy() const {
    const auto owner = layer();
    if (!owner) return nullptr;
    auto other = make<HYVideoLayerSetting>(owner);
    other->syncValuesFromRenderer(*this);
    other->setConstantProtocolInputs();
    if (ownName_().isEmpty()) return other;
    QSet<QString> taken;
    for (const auto& setting : owner->settings()) taken.insert(setting->name());
    other->ownName_ = uniqueStringByIncrementing(
        ownName_(), [&](const QString& name) { return taken.contains(name); }, "Copy");
    return other;
}

void HYVideoLayerSetting::settingWillBeRemoved() {
    NotificationCenter::shared().post(HYVideoLayerSettingWillBeRemovedNotification, this);
}

void HYVideoLayerSetting::cleanup() {
    isCleanedUp_ = true;
    layer_ = Weak<HYVideoLayer>();
    HYProtocolRenderer::cleanup();
}

bool HYVideoLayerSetting::renderAtTime(Canvas& canvas, double time, double frameDuration,
                                       const RenderArguments& arguments) {
    std::lock_guard instance(rendererInstanceLock());
    return !isCleanedUp_ && HYProtocolRenderer::renderAtTime(canvas, time, frameDuration, arguments);
}

void HYVideoLayerSetting::registerUndo(std::function<void(HYVideoLayerSetting&)> action, const char* actionName) const {
    const auto owner = layer();
    if (const auto stack = owner ? owner->stack() : nullptr)
        stack->registerUndoWithLayerSetting(*this, std::move(action), actionName);
}

// ---- Storing

Ref<HYVideoLayerSetting> HYVideoLayerSetting::withDictionaryRepresentation(const Ref<HYVideoLayer>& layer,
                                                                           const QVariantMap& dictionary) {
    const auto text = [&](const char* key) { return stringValue(dictionary[key]).value_or(QString()); };
    velaLog(LogLoading, 3, QStringLiteral("initing video layer setting '%1'").arg(text("name")));
    const auto values = mapValue(dictionary["inputValues"]);
    if (!values) return nullptr;

    auto setting = make<HYVideoLayerSetting>(layer);
    setting->restoredFrom_ = dictionary;
    for (const Reach& reach : setting->callsIn(*values) + picturesNamedIn(setting->compositionTemplate(), *values))
        reach.wasRead(layer->document());
    setting->setInputValuesWithPropertyList(*values);
    setting->ownName_ = text("name");
    setting->nameFallback_ = text("nameFallback");
    if (!text("identifier").isEmpty()) setting->identifier = text("identifier");
    setting->cachedParameterViewUIState = dictionary["UIStateOfParameterViews"].toMap();
    setting->setConstantProtocolInputs();
    setting->triggerHotKey = storedHotkey(dictionary["triggerHotKey"]);
    setting->triggerEvent = integerValue(dictionary["triggerEvent"]).value_or(0);
    restoreSources(*setting, dictionary["inputValuesOfSources"].toMap(), sourcesOf(layer->document()));
    restoreFiles(*setting, dictionary["inputValuesOfFileReferences"].toMap(), layer->document());
    if (dictionary.contains(AccountInputs::storedKey))
        AccountInputs::autoSelectAccountFromDictionary(*setting, dictionary,
                                                       setting->creator() != HYSourceOfCreation::Restored);
    velaLog(LogUndo, 3, QStringLiteral("HYVideoLayerSetting initalized: %1").arg(setting->description()));
    return setting;
}

QVariantMap HYVideoLayerSetting::dictionaryRepresentation() const {
    const auto owner = layer();
    const Ref<Show> document = owner ? owner->document() : nullptr;
    for (const Reach& call : calls()) call.wasStored(document);
    QVariantMap stored = restoredFrom_;
    stored.remove("name");
    if (const QString own = ownName_(); !own.isEmpty()) stored["name"] = own;
    stored["nameFallback"] = nameWithoutOwn();
    stored["identifier"] = identifier();
    storeHotkey(stored, "triggerHotKey", triggerHotKey());
    stored["triggerEvent"] = triggerEvent();
    stored.remove("UIStateOfParameterViews");
    if (const QVariantMap state = cachedParameterViewUIState(); !state.isEmpty())
        stored["UIStateOfParameterViews"] = state;

    QVariantMap values = restoredFrom_["inputValues"].toMap();
    values.removeIf([this](QVariantMap::iterator entry) { return inputKeys().contains(entry.key()); });
    values.insert(propertyListFromInputValues());
    for (const Reach& picture : picturesNamedIn(compositionTemplate(), values)) picture.wasStored(document);
    stored["inputValues"] = values;
    stored["inputValuesOfSources"] = storedSources(*this);
    stored["inputValuesOfFileReferences"] = storedFiles(*this);
    AccountInputs::saveAccountDataTo(stored, *this);
    return stored;
}

// ---- Names

QString HYVideoLayerSetting::name() const {
    const QString own = ownName_();
    return own.isEmpty() ? nameWithoutOwn() : own;
}

QString HYVideoLayerSetting::nameWithoutOwn() const {
    if (const QString fallback = nameFallback_(); !fallback.isEmpty()) return fallback;
    if (const auto owner = layer(); owner && defaultNumber_ == 0) {
        unsigned none = 0;
        defaultNumber_.compare_exchange_strong(none, owner->incrementalSettingIndex());
    }
    return Bundle::main().localizedString("LayerSettingDefaultName", {}, "Layers").arg(defaultNumber_.load());
}

void HYVideoLayerSetting::setName(const QString& name) {
    const QString before = ownName_();
    if (name == before) return;
    registerUndo([before](HYVideoLayerSetting& found) { found.setName(before); }, "UndoActionSettingNameChange");
    ownName_ = name;
}

bool HYVideoLayerSetting::hasSettingNameOutput() const {
    return outputKeys().contains(HYProtocolOutputSettingName);
}

void HYVideoLayerSetting::updateNameFallback(const HYRenderer& drawn) {
    const QString given = stringValue(drawn.valueForOutputKey(HYProtocolOutputSettingName)).value_or(QString());
    if (given.isEmpty() || given == nameFallback_()) return;
    dispatch_async_to_main_if_needed([weak = weakOf(this), given] {
        if (const auto self = weak.lock(); self && self->nameFallback_() != given) self->nameFallback_ = given;
    });
}

QString HYVideoLayerSetting::description() const {
    return QStringLiteral("%1 %2 (%3)").arg(Object::description(), name(), identifier());
}

bool HYVideoLayerSetting::hasKey(const QString& key) const {
    return key == nameKey || HYProtocolRenderer::hasKey(key);
}

QVariant HYVideoLayerSetting::valueForUndefinedKey(const QString& key) const {
    return key == nameKey ? name() : HYProtocolRenderer::valueForUndefinedKey(key);
}

bool HYVideoLayerSetting::setValueForUndefinedKey(const QString& key, const QVariant& value) {
    if (key != nameKey) return HYProtocolRenderer::setValueForUndefinedKey(key, value);
    setName(value.toString());
    return true;
}

QStringList HYVideoLayerSetting::keyPathsAffecting(const QString& key) const {
    return key == nameKey ? QStringList{"ownName", "nameFallback"} : HYProtocolRenderer::keyPathsAffecting(key);
}

// ---- On air

bool HYVideoLayerSetting::isLive() const {
    const auto owner = layer();
    return owner && owner->liveSetting().get() == this;
}

bool HYVideoLayerSetting::isEdited() const {
    const auto owner = layer();
    return owner && owner->editSetting().get() == this;
}

bool HYVideoLayerSetting::isRequested() const {
    const auto owner = layer();
    return owner && owner->requestedSetting().get() == this;
}

void HYVideoLayerSetting::setIsLiveSetting(bool isLive) {
    if (const auto owner = layer(); owner && (isLive || isRequested()))
        owner->changeLiveSetting(isLive ? refOf(this) : nullptr);
}

void HYVideoLayerSetting::toggleActiveState(double pressedAt) {
    const auto owner = layer();
    if (owner && isRequested() == (owner->settingSeenByPress(pressedAt) == this)) setIsLiveSetting(!isRequested());
}

bool HYVideoLayerSetting::performTriggerEvent(const HYTriggerEvent& event) {
    const bool isPressed = event.isPressOf(triggerHotKey());
    const std::optional<bool> goesOn = isPressed ? !isRequested() : showTriggerSwitches(triggerEvent(), event);
    // Who has gone already leaves the moment to the others of its layer.
    if (!goesOn || (!*goesOn && !isRequested())) return false;
    velaLog(LogTriggers, 3,
            QStringLiteral("%1 is %2 %3")
                .arg(event.debugDescription(), *goesOn ? "turning on" : "switching off", description()));
    if (isPressed)
        toggleActiveState();
    else if (const auto owner = layer())
        LiveSwitches::changeWithShow(*owner, *goesOn ? refOf(this) : nullptr);
    return true;
}

std::optional<bool> showTriggerSwitches(qint64 trigger, const HYTriggerEvent& event) {
    switch (event.eventType()) {
    case HYTriggerEventTypeStartAtShowDidStart:
    case HYTriggerEventTypeStartAtShowWillEnd:
        return trigger == event.eventType() ? std::optional(true) : std::nullopt;
    case HYTriggerEventTypeStopAtShowWillEnd:
    case HYTriggerEventTypeStopAtShowDidEnd:
        return trigger == HYTriggerEventTypeStopAtShowWillEnd || trigger == event.eventType() ? std::optional(false)
                                                                                              : std::nullopt;
    case HYTriggerEventTypeToggleOnEvent:
        return std::nullopt;
    default:
        logMessage(QStringLiteral("Trigger event type %1 unknown.").arg(qint64(event.eventType())));
        return std::nullopt;
    }
}

// ---- Values and sources

bool HYVideoLayerSetting::isPlainInput(const QString& key) const {
    const InputRole role = ports().role(key);
    return role != InputRole::Source && role != InputRole::Signal && ports().visibleInputKeys.contains(key);
}

void HYVideoLayerSetting::setInput(const InputContent& content, const QString& key) {
    HYProtocolRenderer::setInput(content, key);
    const auto heard = AudibleSource::audioSourceOf(content.source); // "None" can be chosen as a sound, and has none
    const QString soundKey = heard ? emptySoundInput() : QString();
    if (soundKey.isEmpty()) return;
    if (heard->hasAudio()) return void(setSource(heard, soundKey));
    if (heard->isKnown()) return;
    inputUndo.didEdit(soundKey, {}, true);
    soundObservation_ = heard->observe(this, "isKnown", [=, this, weak = Weak<AudibleSource>(heard)](const Change&) {
        const auto chosen = weak.lock();
        if (!chosen || !chosen->isKnown()) return;
        const ChangesFromElsewhere byItself(false);
        const bool isChosen = sourceForInputKey(key) == chosen && emptySoundInput() == soundKey;
        if (isChosen && chosen->hasAudio()) setSource(chosen, soundKey);
        soundObservation_.reset();
    });
}

// Of a layer whose sound is chosen apart from its pictures, until it is.
QString HYVideoLayerSetting::emptySoundInput() const {
    const auto owner = layer();
    const QString key = owner ? owner->inputKeyForVideoSourceProvidingAudio() : QString();
    return key.endsWith(HYProtocolSuffixTypeAudio) && !sourceForInputKey(key) ? key : QString();
}

InputUndo::Place HYVideoLayerSetting::place() const {
    const auto owner = layer();
    if (!owner) return {};
    const auto find = [layerID = owner->identifier(), id = identifier()](const Show& show) {
        const auto layer = show.layers ? show.layers->layerForIdentifier(layerID) : nullptr;
        return layer ? layer->settingWithIdentifier(id) : nullptr;
    };
    return {owner->document(), identifier(), find};
}

// They write past the variant.
void HYVideoLayerSetting::observeEditors(const Ref<HYQCPatchProxy>& proxy) {
    inputTokens_.clear();
    if (!proxy) return;
    for (const QString& key : ports().visibleInputKeys) {
        if (const InputRole role = ports().role(key); role != InputRole::Value && role != InputRole::Account) continue;
        inputTokens_.push_back(proxy->observe(this, key, Old | New, [this, key](const Change& change) {
            const InputContent before{.value = change.oldValue};
            if (ChangesFromElsewhere::areHere())
                tellOfChange(key, before);
            else
                inputDidChange(key, before);
        }));
    }
}

void HYVideoLayerSetting::tellOfChange(const QString& key, const InputContent& before) {
    const auto owner = layer();
    if (!owner) return;
    const InputRole role = ports().role(key);
    if (role == InputRole::Source)
        owner->layerSettingDidChangeSource(*this, key);
    else
        owner->layerSettingDidChangeValue(*this, key);
    const bool isChosen = role == InputRole::Source || role == InputRole::File;
    const bool isEdited = isPlainInput(key) && !key.startsWith(HYCompositionParameterPrefixHiddenInputsGroup) &&
                          before.value.isValid() && valueForInputKey(key).isValid() &&
                          (patchProxy() || ChangesFromElsewhere::areHere());
    if ((isChosen || isEdited) && isMainThread() && owner->settingWithIdentifier(identifier()).get() == this)
        inputUndo.didEdit(key, InputState::of(*this, key, before));
}

void HYVideoLayerSetting::inputDidChange(const QString& key, const InputContent& before) {
    HYProtocolRenderer::inputDidChange(key, before);
    tellOfChange(key, before);
}

// Its name, and what its editor hides, are those of its last render, and nobody else may draw it.
void HYVideoLayerSetting::needsRender() {
    HYProtocolRenderer::needsRender();
    const auto owner = layer();
    const auto stack = owner ? owner->stack() : nullptr;
    const bool isByItself = stateLock().isHeldByCurrentThread();
    if (stack && !isByItself && owner->settingWithIdentifier(identifier()).get() == this)
        stack->renderSettingsOnce({refOf(this)});
}

// A composition that a show has brought along calls none.
static bool callsAddresses(const HYVideoLayerSetting& setting) {
    const bool isFromShow = setting.compositionTemplate() && setting.compositionTemplate()->isFromDocument;
    return !isFromShow && setting.composition() && setting.composition()->rootPatch()->callsAddresses;
}

// Asked at each change of a value.
QList<Reach> HYVideoLayerSetting::calls() const {
    return callsAddresses(*this) ? callsIn(propertyListFromInputValues()) : QList<Reach>();
}

QList<Reach> HYVideoLayerSetting::callsIn(const QVariantMap& inputValues) const {
    QList<Reach> found;
    if (!callsAddresses(*this)) return found;
    for (const auto& [key, value] : inputValues.asKeyValueRange()) {
        if (!inputKeys().contains(key) || ports().role(key) != InputRole::Value) continue;
        for (const QString& line : stringValue(value).value_or(QString()).split('\n'))
            if (const QString address = line.trimmed(); !address.isEmpty() && !address.startsWith('#'))
                found.append({QStringLiteral("Call from a layer"), address});
    }
    return found;
}

bool HYVideoLayerSetting::areVideoInputsOpaque() const {
    for (const auto& bound : allSources()) {
        const auto* source = dynamic_cast<const HYSource*>(bound.get());
        if (source && source->hasVideo() && (source->hasAlpha() || source->hasNonOpaqueFilter())) return false;
    }
    return true;
}

} // namespace vela
