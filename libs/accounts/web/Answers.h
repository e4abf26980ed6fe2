#pragma once

#include "libs/accounts/web/Refusal.h"
#include "platform/net/HttpClient.h"

// What all clients of web services share to read answers.

namespace vela {

// The one serial queue on which the answers of all web services are handled. Nothing on it waits for the main thread.
const Queue& answerQueue();

// No service has more to say to us; a longer answer is an error.
inline constexpr qint64 largestAnswer = 8 << 20;

// Sends the request with that limit, unless it has its own. The completion runs on the `answerQueue`.
HttpTask sendToService(HttpRequest request, HttpCompletion completion);
// How many of those have not been completed yet.
int awaitedAnswers();

// A text, which is not null even when it is empty; null for a value of another kind.
QString textOf(const QVariant& value);
// Whether both are present, and equal.
bool areEqualTexts(const QString& one, const QString& other);
// None for fractions and booleans, too.
std::optional<qint64> wholeNumberOf(const QVariant& value);
// None unless it is a list of nothing but objects.
std::optional<QList<QVariantMap>> objectsOf(const QVariant& value);

// An answer, taken as JSON.
struct JsonAnswer {
    // In the order in which they are looked for. An empty body is no data, a bare number or text no JSON.
    enum Failure { None, Transport, NoData, NotJson, NotAnObject };

    Failure failure = None;
    int status = 0;           // 0 when there was no answer
    Error error;              // of the transport or of the parser
    QVariant json;            // a map or a list
    QVariantMap object;       // the same when it is a map
    bool hasToldUser = false; // of the failure

    static JsonAnswer of(const Result<HttpAnswer>& answer);
    explicit operator bool() const { return failure == None; }
    QString text(const QString& key) const { return textOf(object.value(key)); }
    // Why the service has refused; none when it has not, or did not answer.
    std::optional<Refusal> refusal() const { return Refusal::in(json, status); }
};

} // namespace vela
