#include "app/core/layers/LayerDictionaries.h"

#include "app/base/keys/NMHotkey.h"
#include "app/core/sources/HYSource.h"
#include "libs/foundation/Strings.h"

namespace vela {

void LayerDependencies::addThoseOfSetting(const QVariantMap& setting) {
    for (const QVariant& source : setting.value("inputValuesOfSources").toMap())
        if (source != HYVideoSourceInputKeyDefaultValue) sources.insert(source.toString());
    for (const QVariant& file : setting.value("inputValuesOfFileReferences").toMap())
        fileReferences.insert(file.toString());
}

void LayerDependencies::addTo(QVariantMap& dependencies) const {
    const auto add = [&](const QString& key, const QSet<QString>& identifiers) {
        QStringList all = dependencies.value(key).toStringList() + identifiers.values();
        all.sort();
        all.removeDuplicates();
        dependencies[key] = all;
    };
    add("sources", sources);
    add("fileReferences", fileReferences);
    add("layerTemplates", layerTemplates);
}

template <typename F> static void editSettings(QVariantMap& layer, F&& edit) {
    QVariantList settings = layer.value("layerSettings").toList();
    for (QVariant& entry : settings) {
        QVariantMap setting = entry.toMap();
        edit(setting);
        entry = setting;
    }
    layer["layerSettings"] = settings;
}

QVariantMap replaceUUIDsInLayerDictionary(QVariantMap layer, const QSet<QString>* taken) {
    const auto renew = [taken](QVariantMap& one) {
        if (!taken || taken->contains(one.value("identifier").toString())) one["identifier"] = UUIDString();
    };
    renew(layer);
    const QVariant edited = layer.value("editSetting");
    editSettings(layer, [&](QVariantMap& setting) {
        const bool isEdited = setting.value("identifier") == edited;
        renew(setting);
        if (isEdited) layer["editSetting"] = setting["identifier"];
    });
    return layer;
}

QVariantMap layerDictionaryByUpdatingSourceIdentifiers(QVariantMap layer, const QHash<QString, QString>& identifiers) {
    editSettings(layer, [&](QVariantMap& setting) {
        QVariantMap sources = setting.value("inputValuesOfSources").toMap();
        for (QVariant& source : sources)
            if (identifiers.contains(source.toString())) source = identifiers[source.toString()];
        setting["inputValuesOfSources"] = sources;
    });
    return layer;
}

void storeHotkey(QVariantMap& dictionary, const QString& key, const NMHotkey& hotkey) {
    if (hotkey.isEmpty())
        dictionary.remove(key);
    else
        dictionary[key] = hotkey.dictionaryRepresentation();
}

NMHotkey storedHotkey(const QVariant& value) {
    return NMHotkey::hotkeyWithDictionary(value.toMap()).value_or(NMHotkey());
}

QVariantList withUnmade(QVariantList made, const QMap<int, QVariant>& unmade) {
    for (auto entry = unmade.begin(); entry != unmade.end(); ++entry)
        made.insert(std::min<qsizetype>(entry.key(), made.size()), *entry);
    return made;
}

} // namespace vela
