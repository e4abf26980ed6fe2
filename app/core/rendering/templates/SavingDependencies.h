#pragma once

#include <QVariantMap>

namespace vela {

// While a show is saved everybody names what he needs: a sorted list of identifiers, each once, for every kind of
// thing.
inline void addSavingDependency(QVariantMap& dependencies, const QString& kind, const QString& identifier) {
    QStringList identifiers = dependencies.take(kind).toStringList();
    const auto place = std::lower_bound(identifiers.cbegin(), identifiers.cend(), identifier);
    if (place == identifiers.cend() || *place != identifier) identifiers.insert(place, identifier);
    dependencies.insert(kind, identifiers);
}

} // namespace vela
