#include "libs/social/errors/SocialErrors.h"

#include "libs/accounts/web/Printable.h"
#include "libs/social/SocialReading.h"

#include <span>

namespace vela {

namespace {

const QString payloadKey = QStringLiteral("payload");

struct ResponsePayload {
    std::optional<int> status;
    std::optional<QVariantMap> body;
    friend bool operator==(const ResponsePayload&, const ResponsePayload&) = default;
};

constexpr const char* requestTexts[] = {"An unknown network request error occurred.", "Request URL not provided."};
constexpr const char* responseTexts[] = {"An unknown network response error occurred.",
                                         "The response contains no data.", "Response is not a valid HTTPResponse.",
                                         "Status code is 0.",
                                         "The response represents an error and provides additional information."};
constexpr const char* jsonTexts[] = {
    "An unknown network JSON object error occurred.",
    "Parsing the JSON object failed.",
    "Serialization of object to JSON failed.",
    "JSON parsing was expected to return an array. No array type has been parsed.",
    "JSON array is empty.",
    "JSON parsing was expected to return a dictionary. No dictionary type has been parsed.",
    "Parsing the JSON object returned neither an array nor a dictionary.",
    "Merging the JSON objects failed."};

// A code without a text becomes 0, the unknown one.
Error described(const QString& domain, std::span<const char* const> texts, qint64 code) {
    if (quint64(code) >= texts.size()) code = 0;
    return Error(domain, code, {{ErrorDescriptionKey, QString(texts[code])}});
}

Error responseError(NMSocialNetworkingResponseError which, const QString& text, const ResponsePayload& payload) {
    return Error(SocialResponseErrorDomain, int(which),
                 {{ErrorDescriptionKey, text}, {payloadKey, QVariant::fromValue(payload)}});
}

ResponsePayload payloadOf(const Error& error) {
    return error.userInfo().value(payloadKey).value<ResponsePayload>();
}

Error responseErrorWithCode(qint64 code) {
    if (code == int(NMSocialNetworkingResponseError::statusCode)) return statusCodeError(0);
    if (code == int(NMSocialNetworkingResponseError::errorResponse)) return errorResponseError({});
    return described(SocialResponseErrorDomain, responseTexts, code);
}

} // namespace

Error socialError(NMSocialNetworkingRequestError which) {
    return described(SocialRequestErrorDomain, requestTexts, int(which));
}

Error socialError(NMSocialNetworkingResponseError which) {
    return responseErrorWithCode(int(which));
}

Error socialError(NMSocialNetworkingJSONError which) {
    return described(SocialJSONErrorDomain, jsonTexts, int(which));
}

Error socialError(NetworkError which) {
    return Error(NetworkErrorDomain, int(which));
}

Error statusCodeError(int status) {
    return responseError(NMSocialNetworkingResponseError::statusCode, QStringLiteral("Status code is %1.").arg(status),
                         {.status = status});
}

Error errorResponseError(const QVariantMap& body) {
    constexpr auto which = NMSocialNetworkingResponseError::errorResponse;
    const auto refusal = Refusal::in(body, 0);
    return responseError(which, refusal ? printable(refusal->text) : responseTexts[int(which)], {.body = body});
}

Error graphError(const QVariantMap& answer) {
    const auto refusal = Refusal::in(answer, 0);
    if (!refusal) return {};
    const QVariant code = memberAt(answer, {"error", "code"});
    return Error(NMFacebookAPIErrorDomain, wholeNumberOf(code).value_or(-1),
                 {{ErrorDescriptionKey, refusal->text},
                  {ErrorRecoverySuggestionKey, refusal->advice(NMWebServiceProvider::facebook)}});
}

std::optional<int> statusCodeOf(const Error& error) {
    return payloadOf(error).status;
}

std::optional<QVariantMap> errorResponseOf(const Error& error) {
    return payloadOf(error).body;
}

bool isExpiredTokenError(const Error& error) {
    const auto [status, body] = payloadOf(error);
    if (status == 401 || !body) return status == 401;
    return wholeNumberOf(memberAt(*body, {"error", "code"})) == 401 || textAt(*body, {"error"}) == u"invalid_token";
}

bool isOutage(const Error& error) {
    return error && !errorResponseOf(error) && error != socialError(NMSocialNetworkingJSONError::noArrayProvided);
}

std::optional<Error> NMSocialNetworkingErrorConverter::convert(const Error& error) {
    if (error.domain() == SocialResponseErrorDomain) return responseErrorWithCode(error.code());
    if (error.domain() == SocialRequestErrorDomain) return described(error.domain(), requestTexts, error.code());
    if (error.domain() == SocialJSONErrorDomain) return described(error.domain(), jsonTexts, error.code());
    return std::nullopt;
}

std::optional<QString> NMSocialNetworkingErrorConverter::fetchDescription(const Error& error) {
    const auto converted = convert(error);
    return converted ? std::optional(converted->localizedDescription()) : std::nullopt;
}

} // namespace vela
