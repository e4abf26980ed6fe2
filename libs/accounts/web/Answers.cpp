#include "libs/accounts/web/Answers.h"

#include "libs/accounts/web/YouTubeQuota.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/net/HttpTransfer.h"

#include <QScopeGuard>

namespace vela {

static std::atomic<int> awaited;

const Queue& answerQueue() {
    static const auto& queue = *new Queue("com.nemba.NMAccounts.answers");
    return queue;
}

HttpTask sendToService(HttpRequest request, HttpCompletion completion) {
    if (!request.sizeLimit) request.sizeLimit = largestAnswer;
    ++awaited;
    const int units = YouTubeQuota::costOf(request);
    if (units > 0) YouTubeQuota::spend(units);
    return sendRequest(request, answerQueue(), [units, completion = std::move(completion)](Result<HttpAnswer> answer) {
        const auto counts = qScopeGuard([] { --awaited; });
        if (units > 0 && hasReachedNobody(answer.error())) YouTubeQuota::spend(-units);
        if (units > 0 && answer && answer->status == 403 && JsonAnswer::of(answer).refusal()->isQuotaExceeded())
            YouTubeQuota::setUsedUp();
        completion(std::move(answer));
    });
}

int awaitedAnswers() {
    return awaited;
}

QString textOf(const QVariant& value) {
    if (value.typeId() != QMetaType::QString) return {};
    const QString text = value.toString();
    return text.isNull() ? QStringLiteral("") : text;
}

bool areEqualTexts(const QString& one, const QString& other) {
    return !one.isNull() && !other.isNull() && one == other;
}

std::optional<qint64> wholeNumberOf(const QVariant& value) {
    const int type = value.typeId();
    return type == QMetaType::LongLong || type == QMetaType::Int ? std::optional(value.toLongLong()) : std::nullopt;
}

std::optional<QList<QVariantMap>> objectsOf(const QVariant& value) {
    const auto list = listValue(value);
    if (!list) return std::nullopt;
    QList<QVariantMap> objects;
    for (const QVariant& entry : *list) {
        const auto object = mapValue(entry);
        if (!object) return std::nullopt;
        objects.append(*object);
    }
    return objects;
}

JsonAnswer JsonAnswer::of(const Result<HttpAnswer>& answer) {
    if (!answer) {
        QVariantMap userInfo = answer.error().userInfo();
        userInfo.remove(HttpReceivedDataKey); // may be half a token
        return {.failure = Transport, .error = Error(answer.error().domain(), answer.error().code(), userInfo)};
    }
    const int status = answer->status;
    if (answer->body.isEmpty()) return {.failure = NoData, .status = status};
    const auto json = readJson(answer->body);
    if (!json) return {.failure = NotJson, .status = status, .error = json.error()};
    if (json->typeId() == QMetaType::QVariantMap) return {.status = status, .json = *json, .object = json->toMap()};
    if (json->typeId() == QMetaType::QVariantList) return {.failure = NotAnObject, .status = status, .json = *json};
    return {.failure = NotJson,
            .status = status,
            .error = Error::describing(CocoaErrorDomain, 3840, "The JSON text is neither an object nor a list.")};
}

} // namespace vela
