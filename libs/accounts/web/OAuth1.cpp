#include "libs/accounts/web/OAuth1.h"

#include <QDateTime>
#include <QMessageAuthenticationCode>
#include <QUuid>

namespace vela {

namespace {

using Parameters = QList<std::pair<QByteArray, QByteArray>>;

const QString tokenKind = QStringLiteral("OAuth1Token");

// Decoded, in order; a name may come several times.
Parameters fieldsOf(QByteArray form) {
    Parameters fields;
    for (const QByteArray& field : form.replace('+', ' ').split('&')) {
        if (field.isEmpty()) continue;
        const auto end = field.contains('=') ? field.indexOf('=') : field.size();
        fields.append(
            {QByteArray::fromPercentEncoding(field.left(end)), QByteArray::fromPercentEncoding(field.mid(end + 1))});
    }
    return fields;
}

QByteArray baseAddress(QUrl url) {
    if (url.port() == (url.scheme() == u"https" ? 443 : 80)) url.setPort(-1);
    if (url.path().isEmpty()) url.setPath("/");
    return url.toEncoded(QUrl::RemoveUserInfo | QUrl::RemoveQuery | QUrl::RemoveFragment);
}

QByteArray signatureBase(const HttpRequest& request, Parameters parameters) {
    parameters += fieldsOf(request.url.query(QUrl::FullyEncoded).toLatin1());
    const QByteArray type = request.headers.value("Content-Type"); // without one, a body goes out as a form
    if (type.isNull() || type.startsWith("application/x-www-form-urlencoded")) parameters += fieldsOf(request.body);
    for (auto& [name, value] : parameters) {
        name = name.toPercentEncoding();
        value = value.toPercentEncoding();
    }
    std::sort(parameters.begin(), parameters.end());
    QByteArrayList pairs;
    for (const auto& [name, value] : parameters) pairs.append(name + '=' + value);
    return request.method.toUpper() + '&' + baseAddress(request.url).toPercentEncoding() + '&' +
           pairs.join('&').toPercentEncoding();
}

} // namespace

std::optional<OAuth1Token> OAuth1Token::fromAnswer(const QByteArray& form) {
    OAuth1Token token;
    for (const auto& [name, value] : fieldsOf(form.trimmed())) {
        if (name == "oauth_token") token.key = QString::fromUtf8(value);
        if (name == "oauth_token_secret") token.secret = QString::fromUtf8(value);
    }
    return token.key.isEmpty() ? std::nullopt : std::optional(token);
}

QVariant OAuth1Token::stored() const {
    return QVariantMap{{"kind", tokenKind}, {"key", key}, {"secret", secret}};
}

std::optional<OAuth1Token> OAuth1Token::fromStored(const QVariant& value) {
    const QVariantMap map = value.toMap();
    if (map.value("kind") != tokenKind) return std::nullopt;
    return OAuth1Token{.key = map.value("key").toString(), .secret = map.value("secret").toString()};
}

OAuth1Moment OAuth1Moment::now() {
    return {QUuid::createUuid().toByteArray(QUuid::Id128), QDateTime::currentSecsSinceEpoch()};
}

HttpRequest signedRequest(HttpRequest request, const OAuth1Consumer& consumer, const std::optional<OAuth1Token>& token,
                          const OAuth1Moment& moment) {
    Parameters parameters{{"oauth_consumer_key", consumer.key.toUtf8()},
                          {"oauth_nonce", moment.nonce},
                          {"oauth_signature_method", "HMAC-SHA1"},
                          {"oauth_timestamp", QByteArray::number(moment.timestamp)},
                          {"oauth_version", "1.0"}};
    if (token)
        parameters.append({"oauth_token", token->key.toUtf8()});
    else
        parameters.emplaceBack("oauth_callback", "oob");
    if (token && !token->verifier.isEmpty()) parameters.append({"oauth_verifier", token->verifier.toUtf8()});

    const QByteArray key =
        QUrl::toPercentEncoding(consumer.secret) + '&' + QUrl::toPercentEncoding(token ? token->secret : QString());
    const QByteArray signature =
        QMessageAuthenticationCode::hash(signatureBase(request, parameters), key, QCryptographicHash::Sha1);
    parameters.append({"oauth_signature", signature.toBase64()});

    QByteArrayList fields;
    for (const auto& [name, value] : parameters) fields.append(name + "=\"" + value.toPercentEncoding() + '"');
    request.headers.set("Authorization", "OAuth " + fields.join(", "));
    return request;
}

} // namespace vela
