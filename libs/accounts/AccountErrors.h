#pragma once

#include "libs/accounts/NMWebServiceProvider.h"
#include "platform/object/Result.h"

// The numbered errors of accounts: a block of a hundred for each service, whose 99 is its unknown error. Those below
// 100 are the library's own.

namespace vela {

enum class NMAccountsInternalError {
    noFacebookLogin = 20,
    unknownProviderError = 70,
    noBoxCastAccount = 80,
    authorizationError = 90,
    noTokenProvided = 91,
    accountAlreadyExists = 98,
    unknown = 99
};

// In the user info of an error when the service of a managed account did not answer. Each check tells it again.
inline const QString AccountOutageKey = QStringLiteral("isOutage");

Error internalError(NMAccountsInternalError error);
// Empty for a number that the service does not have. The code is the number, except that Facebook's are Graph's.
Error networkRequestError(NMWebServiceProvider provider, int number);
// Without domain and code, as reports have it.
Error errorWithDescription(const QString& description);

// What the application asks about the numbers in error notifications.
namespace NMAccountErrorEnumConverter {
inline const QString errorCodeKey = QStringLiteral("errorCodeKey");
inline const QString localizedDescriptionKey = QStringLiteral("localizedDescriptionKey");

// Knows the numbers of Twitch, Facebook, Periscope, BoxCast and Quickchannel.
std::optional<QVariantMap> errorCodeToErrorDictionary(int number);
bool checkTokenHasExpiredFor(int number);
bool checkBoxCastUserHasRTMPFeatureEnabledForErrorCode(int number);
bool checkFacebookTokenHasExpiredForErrorCode(qint64 number);
bool checkBoxCastTokenHasExpiredForErrorCode(int number);
bool checkPeriscopeTokenHasExpiredForErrorCode(int number);
bool checkTwitchTokenHasExpiredForErrorCode(int number);
bool checkScreen9TokenHasExpiredForErrorCode(int number);
} // namespace NMAccountErrorEnumConverter

// Our number for the code of a Graph error.
int facebookRequestErrorCode(qint64 graphErrorCode);

} // namespace vela
