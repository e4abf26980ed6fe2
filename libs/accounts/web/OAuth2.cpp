#include "libs/accounts/web/OAuth2.h"

#include "libs/accounts/signin/PendingSignIn.h"

#include <QUrl>

namespace vela {

QString joinQuery(const QueryItems& items) {
    QByteArrayList pairs;
    for (const auto& [name, value] : items)
        pairs.append(QUrl::toPercentEncoding(name) + '=' + QUrl::toPercentEncoding(value, ":/,"));
    return QString::fromLatin1(pairs.join('&'));
}

QString escapedValue(const QString& value) {
    return QString::fromLatin1(QUrl::toPercentEncoding(value, R"(!"$'()*,/:;<=>?@[\]^`{|})"));
}

QueryItems authorizationQueryItems(const QString& clientID, const QString& redirectURI,
                                   const std::optional<QString>& scope) {
    QueryItems items{{"response_type", "code"},
                     {"client_id", clientID},
                     {"redirect_uri", redirectURI},
                     {"state", PendingSignIn::state()}};
    if (scope) items.append({"scope", *scope});
    return items;
}

QueryItems tokenQueryItems(const QString& clientID, const QString& clientSecret, const QString& redirectURI,
                           const QString& code) {
    return {{"grant_type", "authorization_code"},
            {"code", code},
            {"redirect_uri", redirectURI},
            {"client_id", clientID},
            {"client_secret", clientSecret}};
}

QByteArray authorizationCodeRequestBody(const QString& code) {
    return "grant_type=authorization_code&code=" + escapedValue(code).toUtf8();
}

QByteArray codeExchangeBody(const NMWebServiceClientCredentials& credentials, const QString& code) {
    const QString client =
        QStringLiteral("client_id=%1&client_secret=%2&redirect_uri=%3&")
            .arg(credentials.clientID, escapedValue(credentials.clientSecret), credentials.redirectURI);
    return client.toUtf8() + authorizationCodeRequestBody(code);
}

} // namespace vela
