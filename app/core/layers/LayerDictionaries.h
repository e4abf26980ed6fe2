#pragma once

#include <QHash>
#include <QSet>
#include <QVariantMap>

// What can be done with stored layers without making them.

namespace vela {

class NMHotkey;

// The identifiers of all that must be saved with some layers.
struct LayerDependencies {
    QSet<QString> sources, fileReferences, layerTemplates;

    // The sources and files that the dictionary of a variant names.
    void addThoseOfSetting(const QVariantMap& setting);
    // Into the lists that the writer of a show gathers.
    void addTo(QVariantMap& dependencies) const;
};

// The layer and its variants get new identifiers: all of them, or those that are taken.
QVariantMap replaceUUIDsInLayerDictionary(QVariantMap layer, const QSet<QString>* taken = nullptr);
// For a layer from another show, whose sources have other identifiers here.
QVariantMap layerDictionaryByUpdatingSourceIdentifiers(QVariantMap layer, const QHash<QString, QString>& identifiers);

// An empty hot key is not stored, and what is none is read as the empty one.
void storeHotkey(QVariantMap& dictionary, const QString& key, const NMHotkey& hotkey);
NMHotkey storedHotkey(const QVariant& value);
// Puts entries that could not be made back at the places which they had.
QVariantList withUnmade(QVariantList made, const QMap<int, QVariant>& unmade);

} // namespace vela
