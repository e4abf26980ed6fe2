#pragma once

#include "libs/accounts/NMWebServiceClientCredentials.h"

#include <QList>

// The pieces of OAuth 2 requests.

namespace vela {

using QueryItems = QList<std::pair<QString, QString>>;

// "name=value&…" in order, encoded so that any text comes back as it was.
QString joinQuery(const QueryItems& items);
// For a code, token or secret that is put into a form or query by hand. Only what would change the request is escaped:
// "&", "+", "#", "%", blanks, controls and all that is not ASCII.
QString escapedValue(const QString& value);

// Type of response, client, redirect address, the state of the pending sign-in and, when given, the scope.
QueryItems authorizationQueryItems(const QString& clientID, const QString& redirectURI,
                                   const std::optional<QString>& scope = std::nullopt);
// Type of grant, code, redirect address, client and secret.
QueryItems tokenQueryItems(const QString& clientID, const QString& clientSecret, const QString& redirectURI,
                           const QString& code);

// "grant_type=authorization_code&code=…"
QByteArray authorizationCodeRequestBody(const QString& code);
// The body after client, secret and redirect address: what YouTube, Twitch, Vimeo and Instagram take.
QByteArray codeExchangeBody(const NMWebServiceClientCredentials& credentials, const QString& code);

} // namespace vela
