#pragma once

#include <QStringList>
#include <QVariantList>

namespace vela {

// What the search for a new version tells the maker's server about this installation. Each parameter is a dictionary
// of "key" and "value" for the request, and "displayKey" and "displayValue" that show the user what is sent.
class NMFeedParameterController {
public:
    // The system profile describes the machine. The user must have agreed to it, and reading it takes a while.
    static QVariantList feedParameters(bool sendingSystemProfile);
    // The parameters that such a profile gives. The machine is named by a digest of its serial number, never by the
    // number itself.
    static QVariantList parametersOfProfile(const QVariantList& systemProfile);
    static QVariantMap feedTypeDescription();
    static QStringList profileDictKeys();
    // The first dictionary that has the value under the key, or an empty one.
    static QVariantMap dictFromArray(const QVariantList& array, const QString& forKey, const QVariant& withValue);
};

// The Whirlpool digest of the text's UTF-8 bytes, as upper-case hexadecimal digits.
QString whirlpoolHash(const QString& text);

} // namespace vela
