#include "libs/accounts/services/NMZoomNetworkService.h"

#include "libs/accounts/kinds/NMZoomAccount.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/Printable.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMZoomNetworkService>(NMWebServiceProvider::zoom);

constexpr int tokenExpired = 124;
const QString operation = QStringLiteral("requestAccessTokenWith"); // of all requests
const QString unusableResponse = QStringLiteral("Can't process the response from Zoom.");

// What the service says has gone wrong; null when it says nothing.
QString statedError(const JsonAnswer& answer) {
    return answer.text("error").isNull() ? answer.text("message") : answer.text("error");
}

// Empty for an answer that can be used.
Error errorOf(const JsonAnswer& answer) {
    if (answer.failure == JsonAnswer::Transport) return answer.error;
    if (answer.failure == JsonAnswer::NotJson)
        return errorWithDescription("Can't process the JSON response from Zoom.");
    if (const QString text = statedError(answer); !text.isNull())
        return Error({}, integerValue(answer.object.value("code")).value_or(0),
                     {{ErrorDescriptionKey, printable(text)}});
    return !answer || answer.status >= 400 ? errorWithDescription(unusableResponse) : Error();
}

} // namespace

QUrl NMZoomNetworkService::loginUrl() {
    if (!credentials()) return {};
    const QUrl url = authorizationUrl("web", "/oauth/authorize", scope(NMZoomAccount::permissions().join(',')));
    if (!url.isValid()) report("The Zoom login url could not be created.");
    return url;
}

// The request for a token. When it can't be made, as without a body, that is logged.
std::optional<HttpRequest> NMZoomNetworkService::tokenRequest(const QString& body) {
    const auto credential = basicAuthorizationValue();
    if (!credential || body.isNull()) {
        reportPreparationFailure();
        return std::nullopt;
    }
    HttpRequest request = formRequest(endpoint("web", "/oauth/token"), body.toUtf8());
    request.headers.set("Authorization", "Basic " + *credential);
    return request;
}

void NMZoomNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = credentials();
    if (!record) return reportPreparationFailure();
    const auto request = tokenRequest("account_id=" + record->clientID + "&redirect_uri=" + record->redirectURI + '&' +
                                      authorizationCodeRequestBody(code));
    if (!request) return;
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        if (errorOf(answer)) return reportSignInWithoutToken(answer);
        if (!takeTokens(answer)) {
            logUnknownFailure("account tokens");
            reportDataNotProvided();
            return reportSignInWithoutToken(answer);
        }
        logEventOfAccount("received an access token and a refresh token.");
        if (!inLoginFlow) account()->dataUpdated(); // whatever becomes of the profile
        requestAccountUserData(inLoginFlow);
    });
}

void NMZoomNetworkService::retrieveUserData(bool inLoginFlow, Completion completion) {
    const auto request = requestWithToken("api", "/v2/users/me");
    if (!request) return completion ? completion(errorWithDescription(unusableResponse)) : void();
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        if (const Error error = errorOf(answer)) {
            reportUnusableUserData(answer, inLoginFlow);
            if (completion) completion(error);
            return;
        }
        takeProfile(answer, inLoginFlow);
        retrieveZakToken(completion);
    });
}

void NMZoomNetworkService::takeProfile(const JsonAnswer& answer, bool inLoginFlow) {
    const auto owner = account();
    for (const auto& [key, field] :
         {std::pair("display_name", &owner->userName), {"email", &owner->email}, {"id", &owner->identifier}})
        if (const QString text = answer.text(key); !text.isNull()) *field = text;
    if (!inLoginFlow && mergeIntoDuplicate())
        announceAccountChange();
    else
        finishUserData(inLoginFlow);
}

void NMZoomNetworkService::retrieveZakToken(Completion completion) {
    const auto request = requestWithToken("api", "/v2/users/me/token?type=zak");
    if (!request) return completion ? completion(errorWithDescription(unusableResponse)) : void();
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        const Error error = errorOf(answer);
        if (!error && !answer.text("token").isNull()) accountAs<NMZoomAccount>()->zakToken = answer.text("token");
        if (completion) completion(error);
    });
}

// A refresh token works once, so the new one is saved before anything else can fail.
void NMZoomNetworkService::renewAccessToken(RenewalCompletion done) {
    const auto owner = account();
    const QString sent = owner ? owner->refreshToken() : QString();
    const auto request =
        tokenRequest(sent.isNull() ? QString() : "refresh_token=" + escapedValue(sent) + "&grant_type=refresh_token");
    if (!request) return done(false);
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        forgetRefusedToken(sent, answer);
        const QString accessToken = answer.text("access_token"), refreshToken = answer.text("refresh_token");
        if (errorOf(answer) || accessToken.isEmpty()) return done(false);
        owner->setAccessToken(accessToken);
        if (!refreshToken.isEmpty()) owner->setRefreshToken(refreshToken);
        owner->dataUpdated();
        done(true);
    });
}

void NMZoomNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    if (completion) completion(true, {});
}

void NMZoomNetworkService::refreshAccountData() {
    requestAccountAccessTokenRenewal([this](bool isRenewed) {
        if (isRenewed)
            requestAccountUserData(false);
        else
            reportFailedRenewal(tokenExpired);
    });
}

} // namespace vela
