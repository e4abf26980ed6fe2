#pragma once

#include "platform/object/Result.h"

namespace vela {

inline const QString SocialRequestErrorDomain = QStringLiteral("com.nemba.socialnetworking.request");
inline const QString SocialResponseErrorDomain = QStringLiteral("com.nemba.socialnetworking.response");
inline const QString SocialJSONErrorDomain = QStringLiteral("com.nemba.socialnetworking.JSON");
inline const QString NetworkErrorDomain = QStringLiteral("NMSocialNetworking.NetworkError");
// Errors of the Graph API, with the code and the message that it gave.
inline const QString NMFacebookAPIErrorDomain = QStringLiteral("NMSocialNetworking.NMFacebookAPIError");

// A case's position is its code.
enum class NMSocialNetworkingRequestError { unknown, urlNotProvided };
enum class NMSocialNetworkingResponseError { unknown, noData, noHttpResponse, statusCode, errorResponse };
enum class NMSocialNetworkingJSONError {
    unknown,
    parsing,
    serialization,
    noArrayProvided,
    arrayCountZero,
    noDictionaryProvided,
    noValueProvided,
    mergingFailed
};
// Of Graph requests and the channel check.
enum class NetworkError { noAccessToken, invalidRequestURL, invalidResponse };

// The first three come with their description.
Error socialError(NMSocialNetworkingRequestError which);
Error socialError(NMSocialNetworkingResponseError which);
Error socialError(NMSocialNetworkingJSONError which);
Error socialError(NetworkError which);

template <typename Case> bool isSocialError(const Error& error, Case which) {
    const Error wanted = socialError(which);
    return error.is(wanted.domain(), wanted.code());
}

// The two response errors that carry something. The second is described in the server's words.
Error statusCodeError(int status);
Error errorResponseError(const QVariantMap& body);
// Of a refusal by the Graph API, with its code, its words, and what the user can do. Empty for any other answer.
Error graphError(const QVariantMap& answer);
// None for any other error.
std::optional<int> statusCodeOf(const Error& error);
std::optional<QVariantMap> errorResponseOf(const Error& error);
// Whether it is the status 401, or an error body whose "error" has that "code" or is "invalid_token".
bool isExpiredTokenError(const Error& error);
// Whether the service could not be asked. An empty list is an answer, and so is a refusal in words.
bool isOutage(const Error& error);

// For errors of which only domain and code are left. None for other domains than the first three.
namespace NMSocialNetworkingErrorConverter {
std::optional<Error> convert(const Error& error);
std::optional<QString> fetchDescription(const Error& error); // only tests call it
} // namespace NMSocialNetworkingErrorConverter

} // namespace vela
