#pragma once

#include <QVariantMap>

namespace vela {

// While a show is saved everybody names what he needs: a list of identifiers, each once, for every kind of thing.
inline void addSavingDependency(QVariantMap& dependencies, const QString& kind, const QString& identifier) {
    QStringList identifiers = dependencies.take(kind).toStringList();
    if (!identifiers.contains(identifier)) identifiers.append(identifier);
    dependencies.insert(kind, identifiers);
}

} // namespace vela
