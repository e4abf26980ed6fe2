#include "libs/accounts/services/NMTwitchNetworkService.h"

#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/web/OAuth2.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMTwitchNetworkService>(NMWebServiceProvider::twitch);

constexpr int tokenExpired = 401, unknownError = 499;
const QString tokenPath = QStringLiteral("/oauth2/token?");
const QString usualScope = QStringLiteral("user:read:email channel:read:stream_key channel:manage:broadcast");

// The first of the users that has the key decides. Answers whether the field has changed.
bool takeText(const QList<QVariantMap>& users, const QString& key, Property<QString>& field) {
    const auto user = std::ranges::find_if(users, [&](const QVariantMap& each) { return each.contains(key); });
    const QString text = user == users.end() ? QString() : textOf(user->value(key));
    if (text.isNull() || areEqualTexts(text, field)) return false;
    field = text;
    return true;
}

} // namespace

QUrl NMTwitchNetworkService::loginUrl() {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) return {};
    return endpoint("identity", "/oauth2/authorize?&response_type=code&client_id=" + record->clientID +
                                    "&redirect_uri=" + record->redirectURI +
                                    "&scope=" + scope(usualScope).replace(' ', '+') +
                                    "&access_type=offline&force_verify=true&state=" + PendingSignIn::state());
}

std::optional<HttpRequest> NMTwitchNetworkService::urlUserRequestForTwitchWith(const QUrl& url,
                                                                               const QString& token) const {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) return std::nullopt;
    HttpRequest request = bearerAuthorizedRequest(url, token);
    request.headers.set("Client-ID", record->clientID.toUtf8());
    return request;
}

// With the account's token. That there is none is logged.
std::optional<HttpRequest> NMTwitchNetworkService::ownRequest(const QUrl& url) {
    const auto owner = account();
    const bool isPrepared = url.isValid() && owner && !owner->accessToken().isNull();
    const auto request = isPrepared ? urlUserRequestForTwitchWith(url, owner->accessToken()) : std::nullopt;
    if (!request) reportPreparationFailure();
    return request;
}

void NMTwitchNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = completeCredentials();
    if (!record) return reportPreparationFailure();
    const QString operation = "requestAccessTokenWith";
    send(formRequest(endpoint("identity", tokenPath), codeExchangeBody(*record, code)), {operation},
         [=, this](const JsonAnswer& answer) {
             if (!takeTokens(answer)) {
                 if (answer) reportMissingValues(operation);
                 return reportSignInWithoutToken(answer);
             }
             if (!inLoginFlow) {
                 account()->isTokenValid = true;
                 account()->dataUpdated(); // whatever becomes of the lookup
             }
             requestAccountUserData(inLoginFlow);
         });
}

void NMTwitchNetworkService::requestAccountUserData(bool inLoginFlow) {
    retrieveUserData(inLoginFlow, true);
}

void NMTwitchNetworkService::retrieveUserData(bool inLoginFlow, bool mayRenew) {
    const auto request = ownRequest(endpoint("api", "/helix/users"));
    if (!request) return;
    const QString operation = "retrieveUserData";
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        if (answer && answer.status == 401) {
            logKnownFailure("account details", answer);
            return mayRenew ? renewAndRetrieveUserData(inLoginFlow) : reportTokenExpired(tokenExpired);
        }
        const auto users = objectsOf(answer.object.value("data"));
        if (users && answer.status == 200) return takeUsers(*users, inLoginFlow);
        if (answer && !users) reportMissingValues(operation);
        reportUnusableUserData(answer, inLoginFlow);
    });
}

void NMTwitchNetworkService::takeUsers(const QList<QVariantMap>& users, bool inLoginFlow) {
    const auto owner = account();
    const bool isNameNew = takeText(users, "display_name", owner->userName);
    const bool isEmailNew = takeText(users, "email", owner->email);
    if (inLoginFlow) return finishUserData(true);
    if (!mergeIntoDuplicate() && (isNameNew || isEmailNew)) owner->dataUpdated();
    announceAccountChange();
}

void NMTwitchNetworkService::renewAndRetrieveUserData(bool inLoginFlow) {
    requestAccountAccessTokenRenewal([=, this](bool isRenewed) {
        if (isRenewed)
            retrieveUserData(inLoginFlow, false);
        else
            reportFailedRenewal(tokenExpired);
    });
}

void NMTwitchNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    if (const auto request = ownRequest(endpoint("identity", "/oauth2/validate?")))
        checkTokenByStatus(*request, tokenExpired, unknownError, std::move(completion));
    else if (completion)
        completion(std::nullopt, {});
}

void NMTwitchNetworkService::refreshAccountData() {
    const auto request = ownRequest(endpoint("identity", "/oauth2/validate?"));
    if (!request) return;
    send(*request, {.shape = Expected::Status}, [this](const JsonAnswer& answer) {
        if (answer.status != 200 && answer.status != 401) return;
        if (answer.status == 401) return renewAndRetrieveUserData(false);
        account()->isTokenValid = true;
        if (!lacksPermission(answer)) return requestAccountUserData(false);
        account()->setRefreshToken(QStringLiteral("")); // a renewed token would have the same gaps
        reportTokenExpired(tokenExpired);
    });
}

// Whether the token was given before velaCast asked for all that it asks for today.
bool NMTwitchNetworkService::lacksPermission(const JsonAnswer& validation) const {
    const auto given = listValue(validation.object.value("scopes"));
    const QStringList wanted = scope(usualScope).replace('+', ' ').split(' ', Qt::SkipEmptyParts);
    return given && std::ranges::any_of(wanted, [&](const QString& each) { return !given->contains(each); });
}

QUrl NMTwitchNetworkService::refreshTokenUrl() const {
    const auto owner = account();
    const auto record = completeCredentials();
    if (!owner || !record) return {};
    return endpoint("identity", tokenPath + "grant_type=refresh_token&client_id=" + record->clientID +
                                    "&client_secret=" + escapedValue(record->clientSecret) +
                                    "&refresh_token=" + escapedValue(owner->refreshToken()));
}

void NMTwitchNetworkService::renewAccessToken(RenewalCompletion done) {
    auto request = account()->refreshToken().isEmpty() ? std::nullopt : ownRequest(refreshTokenUrl());
    if (!request) return done(false);
    request->method = "POST";
    send(*request, {.shape = Expected::Json}, [=, this, sent = account()->refreshToken()](const JsonAnswer& answer) {
        const bool isRenewed = takeTokens(answer);
        if (!isRenewed) forgetRefusedToken(sent, answer);
        if (isRenewed) {
            logEvent("has successfully renewed its access token.");
            account()->dataUpdated();
            announceAccountChange();
        } else if (answer.json.typeId() == QMetaType::QVariantList) {
            report(ReportText::missingValues + methodText("requestNewAccessToken"));
        } else if (answer) {
            logUnknownFailure("renewed token");
            reportDataNotProvided();
        }
        done(isRenewed);
    });
}

} // namespace vela
