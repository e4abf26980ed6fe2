#pragma once

#include <QVariantMap>

namespace vela {

// What remote control is told of one input. `attributes` are the composition's.
QVariantMap apiInputDescription(const QString& key, const QVariantMap& attributes, const QVariant& defaultValue);

} // namespace vela
