#include "libs/social/facebook/GraphRequests.h"

#include "libs/accounts/web/WebServices.h"
#include "libs/social/errors/SocialErrors.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QRegularExpression>

namespace vela {

static Result<GraphObject> graphObjectOf(const Result<HttpAnswer>& answer) {
    if (!answer) return JsonAnswer::of(answer).error;
    const auto json = readJson(answer->body);
    if (answer->isSuccess()) return json ? Result<GraphObject>(mapValue(*json)) : json.error();
    const Error refusal = graphError(json.valueOr({}).toMap());
    const bool isOutage = answer->status >= 500; // whatever it says
    return refusal && !isOutage ? refusal : statusCodeError(answer->status);
}

bool isGraphID(const QString& id) {
    static const QRegularExpression form(QRegularExpression::anchoredPattern("[A-Za-z0-9_][A-Za-z0-9_.:~-]*"));
    return form.match(id).hasMatch();
}

QUrl graphUrl(const QString& path, const QueryItems& query) {
    return WebServices::shared().url(NMWebServiceProvider::facebook, "graph", "/v8.0/" + path + '?' + joinQuery(query));
}

ValueStream<GraphObject> graphRequest(const QUrl& url) {
    if (!url.isValid()) return ValueStream<GraphObject>::fail(socialError(NetworkError::invalidRequestURL));
    return ValueStream<GraphObject>([url](const auto& to) {
        const HttpTask task = sendToService({.url = url, .timeout = Seconds(10)}, [to](Result<HttpAnswer> answer) {
            const auto object = graphObjectOf(answer);
            if (object) to.next(*object);
            to.end(object.error());
        });
        to.keep(Token([task] { task.cancel(); }));
    });
}

} // namespace vela
