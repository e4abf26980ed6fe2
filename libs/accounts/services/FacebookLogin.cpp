#include "libs/accounts/services/FacebookLogin.h"

#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/WebServices.h"

namespace vela {

namespace {

const QString tokenKind = QStringLiteral("FacebookToken");

Result<QVariantMap> graphAnswer(const JsonAnswer& answer) {
    const bool isOutage = answer.status >= 500; // whatever it says
    if (answer && !isOutage) return answer.object;
    if (answer.failure == JsonAnswer::NotAnObject && !isOutage) return QVariantMap{{"batch", answer.json}};
    if (answer.failure == JsonAnswer::Transport) return answer.error;
    const auto refusal = answer.refusal(); // during an outage, or by a web page
    if (!refusal)
        return Error::describing(UrlErrorDomain, UrlErrorBadServerResponse,
                                 QStringLiteral("The answer of Facebook could not be read."));
    return Error(UrlErrorDomain, UrlErrorBadServerResponse,
                 {{ErrorDescriptionKey, refusal->text},
                  {ErrorRecoverySuggestionKey, refusal->advice(NMWebServiceProvider::facebook)}});
}

} // namespace

QVariant FacebookToken::stored() const {
    QVariantMap map{{"kind", tokenKind}, {"secondsToExpiry", secondsToExpiry}};
    for (const auto& [key, value] :
         {std::pair("text", text), {"code", code}, {"redirectURL", redirectURL}, {"permissions", permissions}})
        if (!value.isNull()) map.insert(key, value);
    return map;
}

std::optional<FacebookToken> FacebookToken::fromStored(const QVariant& value) {
    const QVariantMap map = value.toMap();
    if (map.value("kind") != tokenKind) return std::nullopt;
    return FacebookToken{textOf(map.value("text")), map.value("secondsToExpiry").toLongLong(),
                         textOf(map.value("code")), textOf(map.value("redirectURL")), textOf(map.value("permissions"))};
}

void FacebookLogin::request(const QString& path, const Parameters& parameters, Completion completion,
                            const QByteArray& method, const QString& otherToken) const {
    QueryItems items;
    for (const auto& [name, value] : parameters.asKeyValueRange()) items.append({name, value});
    const QString sentToken = otherToken.isEmpty() ? accessToken() : otherToken;
    if (!sentToken.isEmpty()) items.append({"access_token", sentToken});

    QString rest = "/v8.0/" + (path.startsWith('/') ? path.mid(1) : path);
    HttpRequest request{.method = method};
    if (method == "POST")
        request.body = joinQuery(items).toLatin1();
    else if (!items.isEmpty())
        rest += (rest.contains('?') ? '&' : '?') + joinQuery(items);
    request.url = QUrl(WebServices::shared().address(NMWebServiceProvider::facebook, "graph", rest));
    sendToService(request, [completion = std::move(completion)](Result<HttpAnswer> answer) {
        completion(graphAnswer(JsonAnswer::of(answer)));
    });
}

} // namespace vela
