#pragma once

#include "app/core/sources/groups/HYSourceGroupItem.h"

namespace vela {

class HYSource;

// Sources under one head. Copies share the head, but each has its own list.
struct HYSourceGroup {
    Ref<HYSourceGroupItem> groupItem;
    QList<Ref<HYSource>> sources;
    // Stored members that could not be made, with their places in the stored list. They are written back.
    QList<std::pair<qsizetype, QString>> unmadeSources;

    void removeSource(const Ref<HYSource>& source) { sources.removeOne(source); }
    // At the end when there is no such source.
    void addSource(const Ref<HYSource>& source, const QString& belowSourceWithIdentifier);

    QVariantMap dictionaryRepresentation() const;

    // Equal means the same group, whatever it holds.
    bool operator==(const HYSourceGroup& other) const { return groupItem->identifier == other.groupItem->identifier; }
};

// What a dragged group carries is its identifier.
inline const QString HYSourceGroupPasteboardType = QStringLiteral("com.nemba.velaCast.hysourcegroup");

} // namespace vela
