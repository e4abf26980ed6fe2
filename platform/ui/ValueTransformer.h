#pragma once

#include <QString>
#include <QVariant>
#include <functional>

namespace vela {

// Stands between a model value and the control that shows it. An invalid value is none.
struct ValueTransformer {
    std::function<QVariant(const QVariant&)> transform;
    std::function<QVariant(const QVariant&)> reverse; // empty where there is no way back

    // By name, as registered at launch or by the file that defines it; null when unknown.
    static const ValueTransformer* named(const QString& name);
    static bool add(const QString& name, ValueTransformer transformer);

    // "NSNegateBoolean", "NSIsNil" and "NSIsNotNil" are always there.
};

} // namespace vela
