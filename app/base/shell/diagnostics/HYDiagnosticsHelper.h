#pragma once

#include <QVariantMap>

namespace vela {

// Turns values into texts for the diagnostics.
class HYDiagnosticsHelper {
public:
    // Texts and UTF-8 data as they are, dates as short dates, lists and dictionaries as JSON. None for all else, and
    // for what JSON cannot hold, which is logged.
    static QString getDescriptionForObjectValue(const QVariant& value);
    // Copies whose entries JSON can hold: what it does not know becomes a description or, without one, null.
    static QVariantMap jsonSafeDictionary(const QVariantMap& dictionary);
    static QVariantList jsonSafeArray(const QVariantList& array);
};

} // namespace vela
