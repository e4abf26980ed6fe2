// A layer as it is saved, undone and copied.
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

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
    layer->edit(text("editSetting"));
    layer->restoreTriggers(dictionary);
    // Nobody else knows the layer yet, so this need not be the main thread.
    if (const Setting live = layer->settingWithIdentifier(text("liveSetting"))) {
        layer->seenSetting_.show(live.get(), true);
        layer->request(live, false);
    }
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
    // New ones are numbered on from the stored ones, before which others may have been deleted.
    const QString numbered = Bundle::main().localizedString("LayerSettingDefaultName", {}, "Layers");
    unsigned count = unsigned(made.size());
    for (const QVariant& dictionary : dictionaries) {
        const QString name = dictionary.toMap().value("nameFallback").toString(), number = name.section(' ', -1);
        if (name == numbered.arg(number)) count = std::max(count, number.toUInt());
    }
    settingCount_ = count;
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
    stored["editSetting"] = identifierOfEditSetting();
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

} // namespace vela
