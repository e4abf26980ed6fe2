#pragma once

#include "platform/data/Bundle.h"

namespace vela {

// Puts the user's language into a property list: every text in it, keys aside, is looked up in a string table of the
// bundle and stays as it is when the table doesn't have it. Only tests call this.
class NMPlistLocalizer {
public:
    static QVariant localizePlist(const QVariant& object, const QString& table, const Bundle& bundle);
    static QVariantList localizeArray(const QVariantList& array, const QString& table, const Bundle& bundle);
    static QVariantMap localizeDictionary(const QVariantMap& dictionary, const QString& table, const Bundle& bundle);
    static QString localizeString(const QString& text, const QString& table, const Bundle& bundle);
};

} // namespace vela
