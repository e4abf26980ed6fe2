#include "libs/foundation/NMPlistLocalizer.h"

#include "platform/data/Values.h"

namespace vela {

QVariant NMPlistLocalizer::localizePlist(const QVariant& object, const QString& table, const Bundle& bundle) {
    if (auto array = listValue(object)) return localizeArray(*array, table, bundle);
    if (auto dictionary = mapValue(object)) return localizeDictionary(*dictionary, table, bundle);
    if (auto text = stringValue(object)) return localizeString(*text, table, bundle);
    return object;
}

QVariantList NMPlistLocalizer::localizeArray(const QVariantList& array, const QString& table, const Bundle& bundle) {
    QVariantList result;
    for (const QVariant& entry : array) result.append(localizePlist(entry, table, bundle));
    return result;
}

QVariantMap NMPlistLocalizer::localizeDictionary(const QVariantMap& dictionary, const QString& table,
                                                 const Bundle& bundle) {
    QVariantMap result;
    for (auto entry = dictionary.begin(); entry != dictionary.end(); ++entry)
        result.insert(entry.key(), localizePlist(entry.value(), table, bundle));
    return result;
}

QString NMPlistLocalizer::localizeString(const QString& text, const QString& table, const Bundle& bundle) {
    return bundle.localizedString(text, {}, table);
}

} // namespace vela
