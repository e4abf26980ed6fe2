#include "libs/accounts/AccountErrors.h"

namespace vela {

namespace {

using enum NMWebServiceProvider;

struct Row {
    NMWebServiceProvider provider; // notDefined for the library's own
    int number;
    const char* description = nullptr;
    int code = 0; // where it is not the number
};

constexpr auto tokenExpired = "Access token has expired, been revoked, or is otherwise invalid.";

const Row rows[] = {
    {notDefined, 20, "NMFacebookNetworkService: No facebook or facebookLogin is provided."},
    {notDefined, 70,
     "There has been an unknown account provider error. If the problem persists, please contact Nemba Software "
     "Support."},
    {notDefined, 80, "NMBoxCastNetworkService: No boxcast account provided."},
    {notDefined, 90,
     "There has been an account provider authorization error. If the problem persists, please contact Nemba Software "
     "Support."},
    {notDefined, 91,
     "The account service provider has not provided a token. Please try again later. If the problem persists, please "
     "contact Nemba Software Support."},
    {notDefined, 98, "The account already exists."},
    {notDefined, 99,
     "There has been an unknown accounts internal error. If the problem persists, please contact Nemba Software "
     "Support."},
    {nembaConnect, 198,
     "Ony one account of type: NembaConnect is allowed. To add and use a new nemba connect account delete the already "
     "active one."},
    {nembaConnect, 199, "There has been an Unknown nemba connect network error."},
    {youtube, 201, tokenExpired},
    {youtube, 299, "There has been an Unknown Youtube network error."},
    {twitter, 399},
    {twitch, 401, tokenExpired},
    {twitch, 499, "There has been an Unknown Twitch network error."},
    {facebook, 500, "Login status or access token have expired, been revoked, or are otherwise invalid.", 102},
    {facebook, 501, tokenExpired, 190},
    {facebook, 510, "Access token unavailable or otherwise invalid."},
    {facebook, 511, "Access token value unavailable or otherwise invalid."},
    {facebook, 599, "There has been an Unknown facebook network error.", 999},
    {instagram, 699},
    {periscope, 703, "The access token provided is expired, revoked or malformed."},
    {periscope, 704, "The access token provided is invalid for other reasons."},
    {periscope, 798,
     "Ony one account of type: Periscope is allowed. In order to use a different Periscope account please delete the "
     "active account and create a new."},
    {periscope, 799, "There has been an Unknown periscope network error."},
    {boxCast, 802, "Enable the static RTMP add-on in your BoxCast account."},
    {boxCast, 803, "The access token provided is expired, revoked, malformed or invalid for other reasons."},
    {boxCast, 899, "There has been an Unknown boxcast network error."},
    {singularLive, 999},
    {screen9, 1001, "The access token provided is expired."},
    {screen9, 1099, "There has been an Unknown screen9 network error."},
};

// Vimeo has Facebook's numbers and texts.
Error numberedError(const QString& domain, NMWebServiceProvider provider, int number) {
    for (const Row& row : rows) {
        if (row.number != number || row.provider != (provider == vimeo ? facebook : provider)) continue;
        const int code = row.code && provider != vimeo ? row.code : number;
        return row.description ? Error::describing(domain, code, row.description) : Error(domain, code);
    }
    return {};
}

} // namespace

Error internalError(NMAccountsInternalError error) {
    return numberedError("NMAccounts.NMAccountsInternalError", notDefined, int(error));
}

Error networkRequestError(NMWebServiceProvider provider, int number) {
    return numberedError("NMAccounts.NMAccounts" + traitsOf(provider).titleName + "NetworkRequestError", provider,
                         number);
}

Error errorWithDescription(const QString& description) {
    return Error({}, 0, {{ErrorDescriptionKey, description}});
}

namespace NMAccountErrorEnumConverter {

std::optional<QVariantMap> errorCodeToErrorDictionary(int number) {
    for (const auto provider : {twitch, facebook, periscope, boxCast, screen9})
        if (const Error error = networkRequestError(provider, number))
            return QVariantMap{{errorCodeKey, int(error.code())},
                               {localizedDescriptionKey, error.localizedDescription()}};
    return std::nullopt;
}

bool checkTokenHasExpiredFor(int number) {
    return checkFacebookTokenHasExpiredForErrorCode(number) || checkTwitchTokenHasExpiredForErrorCode(number) ||
           checkPeriscopeTokenHasExpiredForErrorCode(number) || checkBoxCastTokenHasExpiredForErrorCode(number) ||
           checkScreen9TokenHasExpiredForErrorCode(number);
}

bool checkBoxCastUserHasRTMPFeatureEnabledForErrorCode(int number) {
    return number == 802;
}

bool checkFacebookTokenHasExpiredForErrorCode(qint64 number) {
    return (number >= 500 && number <= 511) || number == 190 || number == 102 || number == 2500;
}

bool checkBoxCastTokenHasExpiredForErrorCode(int number) {
    return number == 803;
}

bool checkPeriscopeTokenHasExpiredForErrorCode(int number) {
    return number == 703 || number == 704;
}

bool checkTwitchTokenHasExpiredForErrorCode(int number) {
    return number == 400 || number == 401;
}

bool checkScreen9TokenHasExpiredForErrorCode(int number) {
    return number == 1001 || number == 1002;
}

} // namespace NMAccountErrorEnumConverter

int facebookRequestErrorCode(qint64 graphErrorCode) {
    switch (graphErrorCode) {
    case 102:
        return 500;
    case 190:
    case 2500:
        return 501;
    case 510:
    case 511:
        return int(graphErrorCode);
    default:
        return 599;
    }
}

} // namespace vela
