#include "libs/social/NMSocialClient.h"

#include "libs/social/PageLimit.h"
#include "libs/social/SocialReading.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QRegularExpression>

namespace vela {

namespace {

using JSONError = NMSocialNetworkingJSONError;

enum class Wanted { Json, Data };

struct Call {
    QString apiUrl, path;
    QByteArray method;
    NMSocialClient::Parameters body;
    HttpHeaders headers;

    QUrl url() const { return apiUrl.isEmpty() ? QUrl() : urlOf(QString(apiUrl + path)); }
};

Result<HttpRequest> requestFor(const Call& call, Wanted wanted) {
    HttpRequest request{.url = call.url(), .method = call.method};
    if (request.url.isEmpty()) return socialError(NMSocialNetworkingRequestError::urlNotProvided);
    if (wanted == Wanted::Json) request.headers.set("Accept", "application/json");
    if (call.body) {
        const auto text = writeJson(*call.body, wanted == Wanted::Json);
        if (!text) return socialError(JSONError::serialization);
        request.body = *text;
        request.headers.set("Content-Type", "application/json");
    }
    for (const auto& [name, value] : call.headers) request.headers.set(name, value);
    return request;
}

// The header looks like a JSON object, but is read as pairs between commas. Nothing is trimmed.
QString nextPageIn(const QByteArray& paginationHeader) {
    static const QRegularExpression noise(R"([{}\n\r"'\\])");
    QString next;
    for (const QString& pair : QString::fromUtf8(paginationHeader).remove(noise).split(','))
        if (pair.section(':', 0, 0) == u"next") next = pair.section(':', -1);
    return next;
}

// Whether the service will answer again in a while, whatever its words.
bool isPassing(int status) {
    constexpr int tooManyRequests = 429, serverError = 500;
    return status == tooManyRequests || status >= serverError;
}

bool isSameServer(const QUrl& one, const QUrl& other) {
    return one.scheme() == other.scheme() && one.host() == other.host() && one.port() == other.port();
}

} // namespace

// One JSON request with all its pages. The first answer decides how they are announced: by the header "x-pagination",
// or by a "next" beside the "items". Kept alive by the request that is on its way.
class NMSocialClient::PageChain : public std::enable_shared_from_this<PageChain> {
public:
    PageChain(Call call, JsonCompletion done) : call_(std::move(call)), done_(std::move(done)) {}

    void send() {
        const auto request = requestFor(call_, Wanted::Json);
        if (!request) return done_(std::nullopt, request.error());
        sendToService(*request, [self = shared_from_this()](Result<HttpAnswer> answer) { self->receive(answer); });
    }

private:
    enum Paging { NotYet, ByHeader, ByLink };

    void receive(const Result<HttpAnswer>& answer) {
        const QVariant page = answer ? parseJSON(answer->body).valueOr({}) : QVariant();
        if (Error error = validateResponse(answer)) {
            const auto body = mapValue(page);
            if (body && !isPassing(answer->status)) error = errorResponseError(*body);
            return finishOnMain(std::nullopt, paging_ == ByHeader ? socialError(JSONError::mergingFailed) : error);
        }
        const QByteArray header = answer->headers.value("x-pagination");
        const bool isFirst = paging_ == NotYet;
        if (isFirst) paging_ = header.isNull() ? ByLink : ByHeader;
        const bool hasItems = objectsOf(memberAt(page, {"items"})).has_value();
        const QVariant part = paging_ == ByHeader ? page : hasItems ? memberAt(page, {"items"}) : QVariant();
        const auto joined = isFirst ? part : append(collected_, part);
        if (!joined) return finishOnMain(std::nullopt, joined.error());
        collected_ = *joined;

        if (paging_ == ByHeader ? turnToPage(nextPageIn(header)) : hasItems && turnToLink(textAt(page, {"next"})))
            return send();
        if (isFirst) return done_(page.isValid() ? std::optional(page) : std::nullopt, {});
        finishOnMain(paging_ == ByHeader ? collected_ : QVariantMap{{"items", collected_}}, {});
    }

    bool turnToPage(const QString& next) {
        if (!limit_.admits(next)) return false;
        if (!call_.body) call_.body.emplace();
        call_.body->insert("p", next);
        return true;
    }

    // The token goes along, so the link must not lead to another server.
    bool turnToLink(const QString& next) {
        call_.path = next;
        return limit_.admits(next) && isSameServer(call_.url(), QUrl(call_.apiUrl));
    }

    void finishOnMain(const std::optional<QVariant>& value, const Error& error) {
        Queue::main().async([done = std::move(done_), value, error] { done(value, error); });
    }

    Call call_;
    JsonCompletion done_;
    Paging paging_ = NotYet;
    PageLimit limit_;
    QVariant collected_; // whole pages, or their items
};

HttpHeaders bearerHeader(const QString& accessToken) {
    return {{"Authorization", "Bearer " + accessToken.toUtf8()}};
}

void NMSocialClient::getJSON(const QString& path, const Parameters& body, const HttpHeaders& headers,
                             JsonCompletion done) const {
    requestJSON("GET", path, body, headers, std::move(done));
}

void NMSocialClient::postJSON(const QString& path, const Parameters& body, const HttpHeaders& headers,
                              JsonCompletion done) const {
    requestJSON("POST", path, body, headers, std::move(done));
}

void NMSocialClient::putJSON(const QString& path, const Parameters& body, const HttpHeaders& headers,
                             JsonCompletion done) const {
    requestJSON("PUT", path, body, headers, std::move(done));
}

void NMSocialClient::get(const QString& path, const Parameters& body, const HttpHeaders& headers,
                         DataCompletion done) const {
    requestData("GET", path, body, headers, std::move(done));
}

void NMSocialClient::post(const QString& path, const Parameters& body, const HttpHeaders& headers,
                          DataCompletion done) const {
    requestData("POST", path, body, headers, std::move(done));
}

void NMSocialClient::deleteWithPath(const QString& path, const HttpHeaders& headers, DataCompletion done) const {
    requestData("DELETE", path, std::nullopt, headers, std::move(done));
}

void NMSocialClient::requestJSON(const char* method, const QString& path, const Parameters& body,
                                 const HttpHeaders& headers, JsonCompletion done) const {
    std::make_shared<PageChain>(Call{apiUrl(), path, method, body, headers}, std::move(done))->send();
}

void NMSocialClient::requestData(const char* method, const QString& path, const Parameters& body,
                                 const HttpHeaders& headers, DataCompletion done) const {
    const auto request = requestFor({apiUrl(), path, method, body, headers}, Wanted::Data);
    if (!request) return done(std::nullopt, request.error());
    sendToService(*request, [done = std::move(done)](Result<HttpAnswer> answer) {
        const Error refusal = validateResponse(answer);
        const auto data = refusal ? std::nullopt : std::optional(answer->body);
        const Error error = refusal ? refusal : parseJSON(*data).error();
        Queue::main().async([done, data, error] { done(data, error); });
    });
}

Error NMSocialClient::validateResponse(const Result<HttpAnswer>& answer) {
    if (!answer) return JsonAnswer::of(answer).error; // without what had arrived of the body
    return answer->status == 200 ? Error() : statusCodeError(answer->status);
}

std::optional<QVariantList> NMSocialClient::validateJSONArray(const std::optional<QVariant>& json) {
    const auto list = listValue(json.value_or(QVariant()));
    return list && !list->isEmpty() ? list : std::nullopt;
}

std::optional<QVariantMap> NMSocialClient::validateJSONDictionary(const std::optional<QVariant>& json) {
    const auto map = mapValue(json.value_or(QVariant()));
    return map && !map->isEmpty() ? map : std::nullopt;
}

Result<QVariant> NMSocialClient::parseJSON(const QByteArray& data) {
    const QVariant json = readJson(data).valueOr({});
    if (!mapValue(json) && !listValue(json)) return socialError(JSONError::parsing);
    return json;
}

Result<QVariant> NMSocialClient::append(const QVariant& first, const QVariant& second) {
    if (auto one = mapValue(first), other = mapValue(second); one && other) {
        one->insert(*other);
        return QVariant(*one);
    }
    if (const auto one = listValue(first), other = listValue(second); one && other) return QVariant(*one + *other);
    return socialError(JSONError::mergingFailed);
}

} // namespace vela
