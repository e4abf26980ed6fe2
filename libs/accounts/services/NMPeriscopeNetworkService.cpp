#include "libs/accounts/services/NMPeriscopeNetworkService.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/kinds/NMPeriscopeAccount.h"
#include "libs/accounts/web/Printable.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMPeriscopeNetworkService>(NMWebServiceProvider::periscope);

constexpr int tokenExpired = 703, browserSignInLost = 704, unknownError = 799;

} // namespace

QUrl NMPeriscopeNetworkService::loginUrl() {
    return authorizationUrl("web", "/oauth", std::nullopt);
}

// Adds the client to the parameters. That the request can't be made is logged.
std::optional<HttpRequest> NMPeriscopeNetworkService::tokenRequest(QVariantMap parameters) {
    const auto record = completeCredentials();
    if (!record) {
        reportPreparationFailure();
        return std::nullopt;
    }
    parameters.insert({{"client_id", record->clientID}, {"client_secret", record->clientSecret}});
    return jsonRequest(QUrl(NMAccountConstants::Periscope::tokenUrl()), parameters, "POST");
}

void NMPeriscopeNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = credentials();
    if (!record) return reportPreparationFailure();
    const auto request =
        tokenRequest({{"redirect_uri", record->redirectURI}, {"grant_type", "authorization_code"}, {"code", code}});
    if (!request) return;
    send(*request, {"requestAccessTokenWith"}, [=, this](const JsonAnswer& answer) {
        const auto user = mapValue(answer.object.value("user"));
        const QString own = account()->userName, name = user ? textOf(user->value("username")) : QString();
        if (!inLoginFlow && !own.isEmpty() && !name.isEmpty() && name != own)
            return reportToUser(Error(
                {}, 0,
                {{ErrorDescriptionKey, "Re-authorization failed."},
                 {ErrorFailureReasonKey, QStringLiteral("The browser is signed in as %1, not as %2.").arg(name, own)},
                 {ErrorRecoverySuggestionKey, "Sign in there with this account, and try again."}}));
        if (!user || !takeTokens(answer)) {
            if (answer) {
                logUnknownFailure("account tokens");
                reportDataNotProvided();
            }
            return reportSignInWithoutToken(answer);
        }
        logEventOfAccount("received an access token and a refresh token.");
        takeUser(*user);
        if (mendStoredAccount()) return;
        if (inLoginFlow) return finishUserData(true);
        account()->isTokenValid = true;
        account()->dataUpdated();
    });
}

void NMPeriscopeNetworkService::takeUser(const QVariantMap& user) {
    const auto owner = accountAs<NMPeriscopeAccount>();
    const QString twitterId = textOf(user.value("twitter_id")), twitterName = textOf(user.value("twitter_username"));
    if (!twitterId.isNull() && !twitterName.isNull()) {
        logEventOfAccount("retrieved additional user data.\nTwitterId :" + twitterId +
                          " and twitter username:" + twitterName + '\n');
        owner->twitterId = twitterId;
        owner->twitterUsername = twitterName;
    }
    if (const QString name = textOf(user.value("username")); !name.isNull()) {
        logEventOfAccount("retrieved username :" + name + ".\n");
        owner->userName = name;
    } else {
        logUnknownFailure("username");
        reportDataNotProvided();
    }
    if (const QString name = textOf(user.value("display_name")); !name.isNull()) {
        logEventOfAccount("retrieved display name :" + name + ".\n");
        owner->displayName = name;
    }
}

// False when this user has no stored account that waits for a new sign-in.
bool NMPeriscopeNetworkService::mendStoredAccount() {
    const auto stored = std::static_pointer_cast<NMPeriscopeAccount>(account()->findDuplicate());
    if (!stored || stored->isUserLoggedInBrowser) return false;
    stored->isUserLoggedInBrowser = true;
    mergeIntoDuplicate();
    announceAccountChange();
    return true;
}

void NMPeriscopeNetworkService::renewAccessToken(RenewalCompletion done) {
    const auto owner = account();
    if (!owner || owner->refreshToken().isNull()) {
        reportPreparationFailure();
        return done(false);
    }
    const QString sent = owner->refreshToken();
    const auto request = tokenRequest({{"refresh_token", sent}, {"grant_type", "refresh_token"}});
    if (!request) return done(false);
    send(*request, {"requestNewAccessToken"}, [=, this](const JsonAnswer& answer) {
        const QString token = answer.text("access_token");
        if (!token.isEmpty()) {
            logEvent("has successfully renewed token");
            owner->setAccessToken(token);
            owner->isTokenValid = true;
            finishUserData(false);
        } else if (answer) {
            logUnknownFailure("renewed token");
            reportDataNotProvided();
            forgetRefusedToken(sent, answer);
        }
        done(!token.isEmpty());
    });
}

void NMPeriscopeNetworkService::requestAccountUserData(bool) {
    retrieveUserName(true);
}

void NMPeriscopeNetworkService::retrieveUserName(bool mayRenew) {
    const auto request = requestWithToken("api", "/v1/me");
    if (!request) return;
    send(*request, {"requestAccountDetails"}, [=, this](const JsonAnswer& answer) {
        if (!answer) return;
        if (answer.status == 401 && answer.object.contains("error")) {
            logKnownFailure("account details", answer);
            return mayRenew ? renewAndRetrieveUserName() : reportTokenExpired(expiredError());
        }
        const QString name = answer.text("username");
        if (name.isNull()) {
            logUnknownFailure("account details");
            return reportDataNotProvided();
        }
        logEventOfAccount("successfully requested account details.\nUsername = " + name + '.');
        if (areEqualTexts(account()->userName, name)) return;
        account()->userName = name;
        finishUserData(false);
    });
}

void NMPeriscopeNetworkService::renewAndRetrieveUserName() {
    requestAccountAccessTokenRenewal([this](bool isRenewed) {
        if (isRenewed)
            retrieveUserName(false);
        else
            reportFailedRenewal(expiredError());
    });
}

void NMPeriscopeNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    const auto request = requestWithToken("api", "/v1" + NMAccountConstants::Periscope::broadcastListPath);
    if (!request) return completion ? completion(std::nullopt, {}) : void();
    send(*request, {.shape = Expected::Status}, [=, this](const JsonAnswer& answer) {
        const auto [hasExpired, error] = judgeToken(answer);
        if (completion) completion(hasExpired, error);
    });
}

// Whether it has expired. A refusal that is no JSON comes from the web site, which no longer knows the user.
std::pair<std::optional<bool>, Error> NMPeriscopeNetworkService::judgeToken(JsonAnswer answer) {
    if (answer.failure == JsonAnswer::NotJson && answer.status == 401) {
        accountAs<NMPeriscopeAccount>()->isUserLoggedInBrowser = false;
        return {true, networkRequestError(provider(), browserSignInLost)};
    }
    if (!answer) {
        reportFailure(answer, {"checkHasTokenExpired"});
        return {};
    }
    logEvent("has successfully checked for token expiration. Details are shown in dictionary :" +
             printable(answer.json) + '.');
    if (!answer.object.contains("error")) return {false, Error()};
    if (answer.status == 401) return {true, networkRequestError(provider(), tokenExpired)};
    return {std::nullopt, networkRequestError(provider(), unknownError)};
}

void NMPeriscopeNetworkService::refreshAccountData() {
    checkHasTokenExpired([this](std::optional<bool> hasExpired, const Error&) {
        if (!hasExpired) return;
        if (expiredError() == browserSignInLost) return reportTokenExpired(browserSignInLost);
        if (*hasExpired) return renewAndRetrieveUserName();
        account()->isTokenValid = true;
        requestAccountUserData(false);
    });
}

int NMPeriscopeNetworkService::expiredError() const {
    const auto owner = accountAs<NMPeriscopeAccount>();
    return owner && owner->isUserLoggedInBrowser ? tokenExpired : browserSignInLost;
}

} // namespace vela
