#include "app/core/layers/HYVideoLayer.h"

#include "app/core/audio/core/HYAudioDSP.h"
#include "app/core/layers/FadingSound.h"
#include "app/core/layers/HYLayerProvidedSourceRepository.h"
#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/OrderedLists.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/HeldBack.h"
#include "app/core/sources/AudibleSource.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

// While a change of variant goes on: a list of dictionaries with the identifier of each "source" that is seen or heard,
// and its "share" of the sound, from 0 to 1.
static const QString SourceSharesOutput = QStringLiteral("hyOut_SourceShares");
// The present pictures of those that the change has taken from the inputs, by identifier.
static const QString LeavingPicturesInput = QStringLiteral("hyIn_LeavingPictures");

// ---- Making

HYVideoLayer::HYVideoLayer(const Ref<Show>& show, const Ref<HYLayerTemplate>& layerTemplate, bool createInitialSetting)
    : HYProtocolRenderer(layerTemplate), show_(show), createsInitialSetting_(createInitialSetting) {
    identifier = UUIDString();
    name = layerTemplate->originalName();
}

void HYVideoLayer::setup() {
    HYProtocolRenderer::setup();
    setCreator(HYSourceOfCreation::User);
    audioInputKey_ = inputKeyForVideoSourceProvidingAudioInInputKeys(inputKeys());
    canHaveCounter_ = outputKeys().contains(HYProtocolOutputTimeRemaining);
    observeOwnProperties();
    HYLayerProvidedSourceRepository::sharedRepository().provideEmbeddedSources(*this, *document(),
                                                                               createsInitialSetting_);
    if (!createsInitialSetting_) return;
    const Setting first = HYVideoLayerSetting::withDefaults(refOf(this));
    HYLayerProvidedSourceRepository::provideEmbeddedFiles(*first);
    insertSettings({{0, first}});
}

void HYVideoLayer::observeOwnProperties() {
    const auto undoable = [this](const QString& key, const char* actionName, bool isAnnounced) {
        tokens_.push_back(observe(this, key, Old | New, [=, this](const Change& change) {
            if (change.oldValue == change.newValue) return;
            registerUndo([key, before = change.oldValue](HYVideoLayer& found) { found.setValueForKey(key, before); },
                         actionName);
            if (isAnnounced) postLayerChangeNotification(key);
        }));
    };
    undoable("name", "UndoActionLayerNameChange", true);
    undoable("userControlVolume", "UndoActionLayerVolumeChange", true);
    undoable("trigger", "UndoActionLayerTriggerChange", false);
    tokens_.push_back(
        compositionVolume.observe(this, [this](float) { postLayerChangeNotification("compositionVolume"); }));
    if (canHaveAudio())
        tokens_.push_back(editSetting.observe(this, [this](const Setting&) { updateAssociatedAudioSource(); }));
}

void HYVideoLayer::cleanup() {
    if (isCleanedUp_.exchange(true)) return;
    stack_ = Weak<LayerStack>();
    if (liveSetting()) turnOff();
    {
        std::lock_guard state(stateLock()); // no source stays behind
        updateConnectedAudioSources();
    }
    tokens_.clear();
    {
        std::lock_guard lock(settingsManipulationLock);
        const auto all = settings();
        settingsController->setContent({});
        for (const Setting& setting : all) setting->cleanup();
    }
    associatedAudioSource = nullptr;
    lastLayersBelowImage = nullptr;
    HYProtocolRenderer::cleanup();
}

Ref<HYLayerTemplate> HYVideoLayer::layerTemplate() const {
    return std::static_pointer_cast<HYLayerTemplate>(compositionTemplate());
}

void HYVideoLayer::setCreator(HYSourceOfCreation creator) {
    requireMainThread();
    for (const Setting& setting : settings()) setting->setCreator(creator);
    HYProtocolRenderer::setCreator(creator);
}

QString HYVideoLayer::description() const {
    return Object::description() + ' ' + name();
}

void HYVideoLayer::registerUndo(std::function<void(HYVideoLayer&)> action, const char* actionName) {
    if (const auto owner = stack()) owner->registerUndoWithLayer(*this, std::move(action), actionName);
}

void HYVideoLayer::postLayerChangeNotification(const QString& key) {
    dispatch_async_to_main_if_needed([weak = weakOf(this), key] {
        if (const auto self = weak.lock())
            NotificationCenter::shared().post(HYLayerChangeNotification, self.get(),
                                              {{HYLayerChangeNotificationChange, key}});
    });
}

// ---- Storing

Ref<HYVideoLayer> HYVideoLayer::withDictionaryRepresentation(const Ref<Show>& show, const QVariantMap& dictionary) {
    const auto text = [&](const char* key) { return stringValue(dictionary[key]).value_or(QString()); };
    const double version = doubleValue(dictionary["layerTemplateVersion"]).value_or(0);
    const auto layerTemplate = HYLayerTemplateRepository::sharedLayerTemplateRepository().layerTemplateForShow(
        show, text("layerTemplateIdentifier"), version);
    if (!layerTemplate || !layerTemplate->composition()) {
        velaLog(
            LogLoading, 2,
            QStringLiteral("missing layer template %1 - %2").arg(text("layerTemplateIdentifier")).arg(version, 0, 'f'));
        return nullptr;
    }
    auto layer = make<HYVideoLayer>(show, layerTemplate, false);
    layer->restoredFrom_ = dictionary;
    layer->restoredFrom_.remove("layerSettings");
    if (!text("identifier").isEmpty()) layer->identifier = text("identifier");
    layer->name = text("name");
    layer->backgroundColorName = text("backgroundColor");
    const auto level = [&](const char* key, float otherwise) {
        const float value = float(doubleValue(dictionary[key]).value_or(otherwise));
        return std::isfinite(value) ? value : otherwise;
    };
    layer->userControlVolume = level("userControlVolume", 1);
    layer->audioPan = level("audioPan", 0.5f);
    layer->restoreSettings(dictionary["layerSettings"].toList());
    if (layer->settings().isEmpty()) return nullptr;
    layer->restoreTriggers(dictionary);
    // Nobody else knows the layer yet, so this need not be the main thread.
    if (const Setting live = layer->settingWithIdentifier(text("liveSetting"))) layer->request(live, false);
    layer->restoredAppearance_ = layer->appearance_;
    velaLog(LogUndo, 3, layer->description());
    return layer;
}

void HYVideoLayer::restoreSettings(const QVariantList& dictionaries) {
    requireMainThread();
    ListController::Objects made;
    QSet<QString> identifiers;
    for (int index = 0; index < dictionaries.size(); ++index) {
        QVariantMap dictionary = dictionaries[index].toMap();
        if (identifiers.contains(dictionary.value("identifier").toString())) dictionary.remove("identifier");
        if (const auto setting = HYVideoLayerSetting::withDictionaryRepresentation(refOf(this), dictionary)) {
            identifiers.insert(setting->identifier());
            made.append(setting);
        } else {
            logMessage(QStringLiteral("%1 could not load setting: %2").arg(description()).arg(index));
            unmadeSettings_.insert(index, dictionaries[index]);
        }
    }
    settingCount_ = unsigned(made.size()); // new ones are numbered on from the stored ones
    settingsController->setContent(made);
    settingsController->setSelectionIndex(int(made.size()) - 1);
}

void HYVideoLayer::restoreTriggers(const QVariantMap& dictionary) {
    trigger = storedHotkey(dictionary["layerTrigger"]);
    triggerEvent = integerValue(dictionary["layerTriggerEvent"]).value_or(0);
    const QVariantMap stored = dictionary["triggersForInputKeys"].toMap();
    QMap<QString, NMHotkey> hotkeys;
    for (auto entry = stored.begin(); entry != stored.end(); ++entry)
        if (const auto hotkey = NMHotkey::hotkeyWithDictionary(entry->toMap())) hotkeys.insert(entry.key(), *hotkey);
    inputTriggers = hotkeys;
}

QVariantMap HYVideoLayer::dictionaryRepresentation() const {
    std::lock_guard lock(settingsManipulationLock);
    QVariantMap stored = restoredFrom_;
    stored.remove("liveSetting");
    if (const Setting live = requestedSetting()) stored["liveSetting"] = live->identifier();
    stored["identifier"] = identifier();
    stored["name"] = name();
    stored.remove("backgroundColor");
    if (const QString color = backgroundColorName(); !color.isEmpty()) stored["backgroundColor"] = color;

    storeHotkey(stored, "layerTrigger", trigger());
    stored["layerTriggerEvent"] = triggerEvent();
    const QMap<QString, NMHotkey> hotkeys = inputTriggers();
    QVariantMap storedHotkeys;
    for (auto entry = hotkeys.begin(); entry != hotkeys.end(); ++entry)
        storedHotkeys[entry.key()] = entry->dictionaryRepresentation();
    stored["triggersForInputKeys"] = storedHotkeys;

    QVariantList storedSettings;
    for (const Setting& setting : settings()) storedSettings.append(setting->dictionaryRepresentation());
    stored["layerSettings"] = withUnmade(storedSettings, unmadeSettings_);
    stored["layerTemplateIdentifier"] = compositionTemplate()->compositionIdentifier();
    stored["layerTemplateVersion"] = compositionTemplate()->version();
    stored["userControlVolume"] = double(userControlVolume());
    stored["audioPan"] = double(audioPan());
    return stored;
}

Ref<HYVideoLayer> HYVideoLayer::layerWithDuplicatedSettings() const {
    const auto show = document();
    return show ? withDictionaryRepresentation(show, replaceUUIDsInLayerDictionary(dictionaryRepresentation()))
                : nullptr;
}

// ---- Variants

QList<HYVideoLayer::Setting> HYVideoLayer::settings() const {
    return objectsOf<HYVideoLayerSetting>(*settingsController());
}

HYVideoLayer::Setting HYVideoLayer::settingWithIdentifier(const QString& identifier) const {
    for (const Setting& setting : settings())
        if (setting->identifier() == identifier) return setting;
    return nullptr;
}

QList<HYVideoLayer::Setting> HYVideoLayer::layerSettingsUsingSource(const RenderedSource& source) const {
    QList<Setting> users = settings();
    users.removeIf([&](const Setting& setting) { return !setting->usesSource(source); });
    return users;
}

bool HYVideoLayer::canAddSetting() const {
    return editSetting() && !ports().visibleInputKeys.isEmpty();
}

HYVideoLayer::Setting HYVideoLayer::addLayerSetting(const Setting& original) {
    requireMainThread();
    if (!original || original->layer().get() != this) return nullptr;
    const Setting added = original->copy();
    insertSettings({{int(settings().size()), added}});
    return added;
}

void HYVideoLayer::removeEditSetting() {
    removeSettings(settingsController->selectionIndexes());
}

void HYVideoLayer::removeLayerSetting(const Setting& setting) {
    requireMainThread();
    removeSettings({int(settings().indexOf(setting))});
}

void HYVideoLayer::insertSettings(const QMap<int, Setting>& settingsByIndex) {
    requireMainThread();
    velaLog(LogUndo, 4, QStringLiteral("%1 insertSettings: %2").arg(description()).arg(settingsByIndex.size()));
    if (settingsByIndex.isEmpty()) return;
    for (const Setting& setting : settingsByIndex) setting->name(); // they are numbered in the order of their coming
    QList<int> indexes;
    {
        std::lock_guard lock(settingsManipulationLock);
        indexes = insertAt(*settingsController(), settingsByIndex);
    }
    registerUndo([indexes](HYVideoLayer& found) { found.removeSettings(indexes); }, "UndoActionInsertSettings");
    if (const auto owner = stack()) {
        owner->sourceUsesDidChange();
        owner->renderSettingsOnce(settingsByIndex.values());
    }
}

void HYVideoLayer::insertDriedSettings(const QMap<int, QVariantMap>& dictionariesByIndex) {
    requireMainThread();
    QMap<int, Setting> made;
    for (auto entry = dictionariesByIndex.begin(); entry != dictionariesByIndex.end(); ++entry)
        if (const auto setting = HYVideoLayerSetting::withDictionaryRepresentation(refOf(this), *entry))
            made.insert(entry.key(), setting);
    insertSettings(made);
}

void HYVideoLayer::removeSettings(const QList<int>& indexes) {
    requireMainThread();
    velaLog(LogUndo, 4, QStringLiteral("%1 removeSettings: %2").arg(description()).arg(indexes.size()));
    const QMap<int, Setting> removed = entriesAt(settings(), indexes);
    if (removed.isEmpty() || removed.size() == settings().size()) return;
    QMap<int, QVariantMap> dried;
    for (auto entry = removed.begin(); entry != removed.end(); ++entry) {
        if (*entry == requestedSetting()) shutdownForced(true);
        if (*entry == liveSetting()) turnOff(); // another one waits to take its place
        (*entry)->settingWillBeRemoved();
        dried.insert(entry.key(), (*entry)->dictionaryRepresentation());
    }
    {
        std::lock_guard lock(settingsManipulationLock);
        settingsController->removeObjects({removed.begin(), removed.end()});
        for (const Setting& setting : removed) setting->cleanup();
    }
    registerUndo([dried](HYVideoLayer& found) { found.insertDriedSettings(dried); }, "UndoActionRemoveSettings");
    if (const auto owner = stack()) owner->sourceUsesDidChange();
}

void HYVideoLayer::rearrangeSettings(int oldIndex, int newIndex) {
    requireMainThread();
    velaLog(LogUndo, 4,
            QStringLiteral("%1 rearrangeSettings: %2 to %3").arg(description()).arg(oldIndex).arg(newIndex));
    std::unique_lock lock(settingsManipulationLock);
    const auto back = moveToDropPlace(*settingsController(), oldIndex, newIndex);
    lock.unlock();
    if (back)
        registerUndo([back](HYVideoLayer& found) { found.rearrangeSettings(back->first, back->second); },
                     "UndoActionRearrangeSettings");
}

void HYVideoLayer::layerSettingDidChangeValue(const HYVideoLayerSetting& setting, const QString& key) {
    if (liveSetting().get() != &setting || !setting.isPlainInput(key)) return;
    velaLog(LogRendering, 4, QStringLiteral("Changing patchProxy.%1").arg(key));
    setValue(setting.valueForInputKey(key), key);
}

void HYVideoLayer::layerSettingDidChangeSource(const HYVideoLayerSetting& setting, const QString& key) {
    const Setting known = settingWithIdentifier(setting.identifier());
    if (known.get() != &setting) return;
    if (known == requestedSetting())
        request(known, false);
    else if (known == liveSetting())
        setSource(setting.sourceForInputKey(key), key);
    updateAssociatedAudioSource();
    if (const auto owner = stack()) {
        owner->sourceUsesDidChange();
        owner->renderSettingsOnce({known});
    }
}

// ---- On air

HYVideoLayer::Setting HYVideoLayer::requestedSetting() const {
    if (std::lock_guard lock(requestMutex_); request_) return request_->setting;
    return liveState() == HYLiveState::LiveShutdown ? nullptr : liveSetting();
}

HYVideoLayer::Setting HYVideoLayer::settingToTurnOn() const {
    const Setting leaving = liveState() == HYLiveState::LiveShutdown ? liveSetting() : nullptr;
    return leaving ? leaving : editSetting();
}

void HYVideoLayer::changeLiveSetting(const Setting& setting, bool doneSignal) {
    requireMainThread();
    if (setting && !settings().contains(setting)) return;
    if (const Setting current = requestedSetting(); setting != current)
        registerUndo([identifier = current ? current->identifier() : QString()](HYVideoLayer& found) {
            found.changeLiveSetting(found.settingWithIdentifier(identifier));
        });
    else if (setting ? !isWaiting() : !liveSetting())
        return;
    request(setting, doneSignal || liveState() != HYLiveState::Live);
}

void HYVideoLayer::request(const Setting& setting, bool endsAtOnce) {
    const bool areCallsHeldBack = setting && std::ranges::any_of(setting->calls(), [&](const Reach& call) {
                                      return isHeldBackIn(document(), call);
                                  });
    if (areCallsHeldBack)
        velaLog(LogGeneral, 1,
                QStringLiteral("\"%1\" calls no addresses: they came with the show and were not allowed").arg(name()));
    {
        std::lock_guard lock(requestMutex_);
        request_ = {setting, endsAtOnce, areCallsHeldBack};
    }
    if (const auto owner = stack()) {
        owner->liveSwitches.add(refOf(this));
    } else {
        Notices notices;
        takeRequest(notices);
        didTakeRequest();
    }
    std::unique_lock lock(requestMutex_);
    const bool waits = request_.has_value();
    lock.unlock();
    if (waits != isWaiting()) isWaiting = waits;
}

void HYVideoLayer::takeRequest(Notices& notices) {
    std::unique_lock lock(requestMutex_);
    const auto request = std::exchange(request_, std::nullopt);
    lock.unlock();
    if (!request || isCleanedUp_) return;
    if (request->setting) {
        areCallsHeldBack_ = request->areCallsHeldBack;
        turnOn(request->setting, notices);
    } else if (liveSetting()) {
        takeOff(request->endsAtOnce, notices);
    }
}

void HYVideoLayer::turnOn(const Setting& setting, Notices& notices) {
    const bool comesBack = setting == liveSetting();
    if (comesBack) {
        for (const QString& key : ports().sourceInputKeys) setSource(setting->sourceForInputKey(key), key);
        if (liveState() == HYLiveState::Live) return;
    } else {
        if (liveSetting())
            for (const auto& source : allSources()) fadingSounds_.append(std::make_shared<FadingSound>(*this, source));
        clearVideoInputs();
        syncValuesFromRenderer(*setting);
        setting->resetScheduledSignals();
        (liveSetting() ? switched : reset) = true;
        if (!liveSetting()) compositionVolume.storeSilently(1); // it may have faded out when it last went
        isOpaque = false; // until its first frame says so: an entrance shows the layers below
    }
    ++appearance_;
    liveSetting.set(setting, notices);
    liveState.set(HYLiveState::Live, notices);
}

void HYVideoLayer::takeOff(bool atOnce, Notices& notices) {
    liveState.set(atOnce ? HYLiveState::Off : HYLiveState::LiveShutdown, notices);
    if (!atOnce) return;
    liveSetting.set(nullptr, notices);
    lastLayersBelowImage.set(nullptr, notices);
    if (canHaveCounter_) liveAdjustedCounter.set(-1, notices);
}

void HYVideoLayer::didTakeRequest() {
    if (liveSetting())
        activateSourcesForRenderingTarget(HYRenderingTargetProgram);
    else
        deactivateSources();
    updateConnectedAudioSources();
    std::unique_lock lock(requestMutex_);
    const bool waits = request_.has_value(); // it may have gone off while another variant waits
    lock.unlock();
    if (waits != isWaiting()) isWaiting = waits;
}

void HYVideoLayer::turnOff() {
    Notices notices; // observers hear of it when the picture has followed
    takeOff(true, notices);
    if (const auto owner = stack()) owner->layerDidChangeLiveState();
    didTakeRequest();
}

void HYVideoLayer::doneSignalReceived() {
    const unsigned ended = isMainThread() ? appearance_.load() : renderedAppearance_.load();
    dispatch_async_to_main_if_needed([weak = weakOf(this), ended] {
        const auto self = weak.lock();
        if (self && self->appearance_ == ended && self->liveSetting()) self->turnOff();
    });
}

void HYVideoLayer::toggleActiveState() {
    requireMainThread();
    changeLiveSetting(requestedSetting() ? nullptr : settingToTurnOn());
    if (const auto owner = stack()) owner->setActionName("UndoActionVideoLayerToggleActiveState");
}

void HYVideoLayer::layerWillBeRemoved() {
    requireMainThread();
    NotificationCenter::shared().post(HYVideoLayerWillBeRemovedNotification, this);
    shutdownForced(true);
}

// ---- Triggers

bool HYVideoLayer::performTriggerEvent(const HYTriggerEvent& event) {
    requireMainThread();
    velaLog(LogTriggers, 3, QStringLiteral("%1 sent to layer %2").arg(event.debugDescription(), description()));
    for (const Setting& setting : settings())
        if (setting->performTriggerEvent(event)) return true;
    if (event.representedEvent()) return handleKeyEquivalent(event);
    const std::optional<bool> goesOn = showTriggerSwitches(triggerEvent(), event);
    if (!goesOn || (*goesOn && editSetting() == requestedSetting())) return false;
    changeLiveSetting(*goesOn ? editSetting() : nullptr);
    return true;
}

bool HYVideoLayer::handleKeyEquivalent(const HYTriggerEvent& event) {
    const Setting live = requestedSetting(), target = live ? live : settingToTurnOn();
    if (!target) return false;
    if (event.isPressOf(trigger())) {
        velaLog(LogTriggers, 3,
                QStringLiteral("%1 is %2 %3 with setting %4")
                    .arg(event.debugDescription(), live ? "switching off" : "turning on", description(),
                         target->description()));
        toggleActiveState();
        return true;
    }
    bool isHandled = false;
    const QMap<QString, NMHotkey> hotkeys = inputTriggers();
    for (const QString& key : inputKeys()) {
        if (!event.isPressOf(hotkeys[key])) continue;
        velaLog(LogTriggers, 3,
                QStringLiteral("%1 sent to %2 setting %3 to toggle\"%4\"")
                    .arg(event.debugDescription(), live ? "active" : "edit", target->description(), key));
        isHandled = true;
        if (key.endsWith(HYProtocolSuffixTypeSignal)) {
            target->scheduleSignalForInputKey(key);
            continue;
        }
        const bool value = !target->valueForInputKey(key).toBool();
        target->setValue(value, key);
        if (target == liveSetting()) setValue(value, key); // also one that is hidden
    }
    return isHandled;
}

// ---- Rendering

bool HYVideoLayer::mayCallAddresses() const {
    return appearance_ != restoredAppearance_ && !compositionTemplate()->isFromDocument && !areCallsHeldBack_;
}

bool HYVideoLayer::mayStartShow() const {
    return appearance_ != restoredAppearance_ || !compositionTemplate()->isFromDocument;
}

static QVariant picturesOf(const QList<Ref<FadingSound>>& leaving, double time, double frameDuration) {
    QVariantMap pictures;
    for (const auto& each : leaving)
        if (const Image picture = each->picture(time, frameDuration))
            pictures.insert(each->source->identifier(), QVariant::fromValue(picture));
    return pictures.isEmpty() ? QVariant() : pictures;
}

bool HYVideoLayer::renderAtTime(Canvas& canvas, double time, double frameDuration, const RenderArguments& arguments) {
    std::lock_guard instance(rendererInstanceLock());
    if (isCleanedUp_) return false;
    RendererStateGuard state(*this);
    if (inputKeys().contains(LeavingPicturesInput) &&
        (!fadingSounds_.isEmpty() || valueForInputKey(LeavingPicturesInput).isValid()))
        HYRenderer::setValue(picturesOf(fadingSounds_, time, frameDuration), LeavingPicturesInput);
    const bool isRendered = HYProtocolRenderer::renderAtTime(canvas, time, frameDuration, arguments);
    if (const Setting live = liveSetting()) takeOverOutputs(*live);
    return isRendered;
}

void HYVideoLayer::takeOverOutputs(HYVideoLayerSetting& live) {
    for (const QString& signal : ports().setSignalOutputKeys) {
        if (!valueForOutputKey(signal).toBool()) continue;
        const QString input = signal.mid(HYProtocolSetSignalPrefix.size());
        live.setValue(valueForOutputKey(HYProtocolSetPrefix + input), input);
    }
    for (const QString& signal : ports().setAudioVolumeSignalOutputKeys) {
        if (!valueForOutputKey(signal).toBool()) continue;
        const QString input = signal.mid(HYProtocolSetAudioVolumeSignalPrefix.size());
        const float volume =
            float(doubleValue(valueForOutputKey(HYProtocolSetAudioVolumePrefix + input)).value_or(NAN));
        if (std::isfinite(volume) && volume != compositionVolume() &&
            AudibleSource::audioSourceOf(sourceForInputKey(input)))
            compositionVolume = volume;
    }
    takeOverSourceShares();
    if (!canHaveCounter_) return;
    const double remaining = doubleValue(valueForOutputKey(HYProtocolOutputTimeRemaining)).value_or(-1);
    if (remaining == liveAdjustedCounter()) return;
    liveAdjustedCounter = remaining;
    if (liveState() == HYLiveState::Off) liveAdjustedCounter = -1; // it went off during this frame
}

// ---- Sound

void HYVideoLayer::takeOverSourceShares() {
    QVariantMap shares;
    for (const QVariant& entry : valueForOutputKey(SourceSharesOutput).toList()) {
        const QVariantMap part = entry.toMap();
        QVariant& share = shares[part["source"].toString()]; // both variants may show the same one
        share = share.toDouble() + part["share"].toDouble();
    }
    if (renderedAppearance_ == appearance_ && shares == sourceShares_()) return;
    sourceShares_ = shares;
    renderedAppearance_ = appearance_.load();
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->followSourceShares();
    });
}

void HYVideoLayer::followSourceShares() {
    const auto connected = std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
    if (connected) connected->updateVolume(); // it may also have been off in between
    const QVariantMap shares = sourceShares_();
    const auto bound = allSources().values();
    const bool isOff = !isOnAir(liveState()), isDrawn = renderedAppearance_ == appearance_;
    QList<Ref<FadingSound>> staying, gone;
    for (const auto& fading : std::as_const(fadingSounds_)) {
        const QVariant share = shares.value(fading->source->identifier());
        // One that the new variant has, too, leaves only one of its places.
        const bool isLeaving = share.isValid() && (share.toDouble() < 1 || !bound.contains(fading->source));
        (isOff || (isDrawn && !isLeaving) ? gone : staying).append(fading);
        fading->updateVolume();
    }
    if (gone.isEmpty()) return;
    std::unique_lock state(stateLock(), std::try_to_lock); // a frame may be showing them
    if (!state)
        return Queue::main().after(Seconds(0.002), [weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->followSourceShares();
        });
    fadingSounds_ = staying;
    state.unlock();
    for (const auto& fading : gone) fading->end();
}

bool HYVideoLayer::setSource(const Ref<RenderedSource>& source, const QString& inputKey) {
    requireMainThread();
    if (!HYProtocolRenderer::setSource(source, inputKey)) return false;
    // While a variant is copied in, the program waits: the sound follows afterwards.
    if (inputKey == audioInputKey_ && !stateLock().isHeldByCurrentThread()) updateConnectedAudioSources();
    return true;
}

void HYVideoLayer::updateConnectedAudioSources() {
    updateAssociatedAudioSource();
    const auto before = std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
    const bool isHeard = isOnAir(liveState());
    const auto now = isHeard ? AudibleSource::audioSourceOf(sourceForInputKey(audioInputKey_)) : nullptr;
    if (!isHeard) sourceShares_ = QVariantMap();
    if (now != before) {
        for (const auto& fading : fadingSounds_)
            if (fading->source == before) fading->begin();
        if (before) before->muteLayer(refOf(this));
        connectedAudioSource_ = now;
        if (now) now->unmuteLayer(refOf(this));
    }
    followSourceShares();
}

void HYVideoLayer::updateAssociatedAudioSource() {
    if (!canHaveAudio()) return;
    const Setting live = liveSetting(), shown = live ? live : editSetting();
    const auto source = std::dynamic_pointer_cast<Object>(shown ? shown->sourceForInputKey(audioInputKey_) : nullptr);
    if (source != associatedAudioSource()) associatedAudioSource = source;
}

Ref<HYAudioSource> HYVideoLayer::connectedAudioSource() const {
    return std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
}

AudioLayer::AudioState HYVideoLayer::audioState() const {
    const auto heard = std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
    return audioStateOfSource(heard ? heard->identifier() : QString());
}

AudioLayer::AudioState HYVideoLayer::audioStateOfSource(const QString& identifier) const {
    const QVariantMap shares = sourceShares_();
    // The sum stays as loud as each of the two.
    const double share = shares.isEmpty() ? 1 : std::sqrt(std::clamp(shares[identifier].toDouble(), 0.0, 1.0));
    return {this->identifier(), canHaveAudio(), userControlVolume(), float(compositionVolume() * share), liveState()};
}

HYAudioMeterValues HYVideoLayer::levelMeterValues() const {
    const auto source = std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
    if (!source) return {};
    HYAudioMeterValues values = source->levelMeterAverageForMasterMix();
    values.filteredPeak.heard = values.filteredPeak.own;
    HYAudioDSP_DecibelsScaled(values.filteredPeak.heard, userControlVolume());
    return values;
}

HYAudioMeterValues HYVideoLayer::levelMeterValuesForMix(quint32 mixID) const {
    const auto source = std::static_pointer_cast<AudibleSource>(connectedAudioSource_());
    return source ? source->levelMeterAverageForMix(mixID) : HYAudioMeterValues();
}

} // namespace vela
