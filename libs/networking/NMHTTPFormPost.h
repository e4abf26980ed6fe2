#pragma once

#include "platform/object/Result.h"

#include <QUrl>
#include <QVariantMap>

namespace vela {

// Sends a dictionary as a form and waits for the answer, so not for the main thread. The answer's HTTP status does not
// matter.
class NMHTTPFormPost {
public:
    QUrl url;
    QVariantMap parameterDict;
    Error error; // of the last submission

    // The body of the answer, as far as it arrived; null when there is nothing to send or nowhere to send it.
    QByteArray submitForm(); // only tests call it

    // "key=value&key=value"; empty for an empty dictionary. In keys "&" becomes "+", and nothing else is escaped.
    static QString escapedParameterStringForDictionary(const QVariantMap& dictionary);
    static QByteArray formDataForDictionary(const QVariantMap& dictionary);
    // An error holds what arrived before it under HttpReceivedDataKey.
    static Result<QByteArray> postFormData(const QByteArray& data, const QUrl& url);
};

} // namespace vela
