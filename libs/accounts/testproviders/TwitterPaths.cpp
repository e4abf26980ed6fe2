#include "libs/accounts/testproviders/ProviderPaths.h"

#include <QMessageAuthenticationCode>
#include <QRegularExpression>
#include <QUrl>

namespace vela::testing {

namespace {

using Reply = LocalProvider::Reply;
using Fields = QMap<QString, QString>;

const QString requestToken = QStringLiteral("request/1");

QByteArray encoded(const QString& text) {
    return QUrl::toPercentEncoding(text);
}

QString secretOf(const QString& token) {
    return token.isEmpty() ? QString() : LocalProvider::secretMark + "+of/" + token;
}

Reply tokenReply(const QString& token) {
    return {200, "oauth_token=" + encoded(token) + "&oauth_token_secret=" + encoded(secretOf(token))};
}

// The fields of "Authorization"; empty unless the signature is right. Shares no code with the signer that it checks.
Fields signedFields(const LocalProvider& server, const LocalProvider::Request& request) {
    static const QRegularExpression field(R"re((\w+)="([^"]*)")re");
    Fields header;
    for (const auto& match : field.globalMatch(QString(request.headers.value("authorization"))))
        header.insert(match.captured(1), QUrl::fromPercentEncoding(match.captured(2).toLatin1()));
    const QString signature = header.take("oauth_signature");

    Fields covered = header;
    if (!request.body.startsWith('{')) covered.insert(request.fields);
    QByteArrayList pairs;
    for (const auto& [name, value] : covered.asKeyValueRange()) pairs.append(encoded(name) + '=' + encoded(value));
    const QByteArray base = request.method + '&' + encoded(server.url(request.path)) + '&' + encoded(pairs.join('&'));
    const QByteArray key = encoded(server.clientSecret) + '&' + encoded(secretOf(header.value("oauth_token")));
    const bool isRight = signature == QMessageAuthenticationCode::hash(base, key, QCryptographicHash::Sha1).toBase64();
    return isRight && header.value("oauth_consumer_key") == server.clientID ? header : Fields();
}

} // namespace

bool isSignedByTwitterUser(const LocalProvider& server, const LocalProvider::Request& request) {
    return server.isAuthorized({.token = signedFields(server, request).value("oauth_token")});
}

void addTwitterPaths(LocalProvider& server) {
    const Reply refusal{401, "Could not authenticate you"};
    server.on("POST", "/oauth/request_token", [=, &server](const auto& request) {
        return signedFields(server, request).value("oauth_callback") == u"oob" ? tokenReply(requestToken) : refusal;
    });
    server.on("GET", "/oauth/authorize", [=](const auto& request) {
        return request.fields.value("oauth_token") == requestToken ? Reply{200, twitterPin.toUtf8()} : refusal;
    });
    server.on("POST", "/oauth/access_token", [=, &server](const auto& request) {
        const Fields fields = signedFields(server, request);
        const bool isRight = fields.value("oauth_token") == requestToken &&
                             QStringList({twitterPin, twitterDigits}).contains(fields.value("oauth_verifier"));
        return isRight ? tokenReply(server.issueTokens().access) : refusal;
    });
    server.on("GET", "/1.1/account/verify_credentials.json", [=, &server](const auto& request) {
        if (!isSignedByTwitterUser(server, request)) return refusal;
        return Reply::json(QVariantMap{{"id_str", server.user().id}, {"screen_name", server.user().name}});
    });
}

} // namespace vela::testing
