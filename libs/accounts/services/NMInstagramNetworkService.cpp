#include "libs/accounts/services/NMInstagramNetworkService.h"

#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/Printable.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMInstagramNetworkService>(NMWebServiceProvider::instagram);

const QString operation = QStringLiteral("requestAccessTokenWith"); // of all requests

} // namespace

QUrl NMInstagramNetworkService::loginUrl() {
    return authorizationUrl("api", "/oauth/authorize/", scope("user_profile,user_media"));
}

void NMInstagramNetworkService::requestAccountAccessTokenWith(const QString& code, bool) {
    const auto record = completeCredentials();
    if (!record) return reportPreparationFailure();
    send(formRequest(endpoint("api", "/oauth/access_token"), codeExchangeBody(*record, code)), {operation},
         [this](const JsonAnswer& answer) {
             const auto userId = wholeNumberOf(answer.object.value("user_id"));
             if (answer && !userId) reportMissingValues(operation);
             if (!userId || !takeAccessToken(answer)) return reportSignInWithoutToken(answer);
             account()->identifier = QString::number(*userId);
             exchangeForLongLivedToken();
         });
}

bool NMInstagramNetworkService::takeAccessToken(const JsonAnswer& answer) {
    const QString token = answer.text("access_token");
    if (!token.isEmpty())
        account()->setAccessToken(token);
    else if (answer)
        reportMissingValues(operation);
    return !token.isEmpty();
}

// Trades the account's token for another.
std::optional<HttpRequest> NMInstagramNetworkService::longLivedTokenRequest(const QString& path,
                                                                            const QString& grantType) {
    const auto owner = account();
    const auto record = completeCredentials();
    if (!owner || !record || owner->accessToken().isNull()) return std::nullopt;
    return requestWithToken("graph", path + "?grant_type=" + grantType +
                                         "&client_secret=" + escapedValue(record->clientSecret) +
                                         "&access_token=" + escapedValue(owner->accessToken()));
}

void NMInstagramNetworkService::exchangeForLongLivedToken() {
    const auto request = longLivedTokenRequest("/access_token", "ig_exchange_token");
    if (!request) return;
    send(*request, {.operation = operation, .logsParserError = true}, [this](const JsonAnswer& answer) {
        if (takeAccessToken(answer))
            requestAccountUserData(true);
        else
            reportSignInWithoutToken(answer);
    });
}

void NMInstagramNetworkService::renewAccessToken(RenewalCompletion done) {
    const auto request = longLivedTokenRequest("/refresh_access_token", "ig_refresh_token");
    if (!request) return done(false);
    send(*request, {.operation = operation, .logsParserError = true}, [=, this](const JsonAnswer& answer) {
        const bool isRenewed = takeAccessToken(answer);
        if (isRenewed) account()->dataUpdated();
        done(isRenewed);
    });
}

// For the user's own node. None while the user is not known.
std::optional<HttpRequest> NMInstagramNetworkService::userRequest(const QString& rest) {
    const auto owner = account();
    if (!owner || owner->identifier().isNull() || owner->accessToken().isNull()) return std::nullopt;
    return requestWithToken("graph", '/' + QString::fromLatin1(QUrl::toPercentEncoding(owner->identifier)) + rest);
}

void NMInstagramNetworkService::requestAccountUserData(bool inLoginFlow) {
    const auto request = userRequest("?fields=username");
    if (!request) return;
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        const QString name = answer.text("username");
        if (name.isNull()) {
            if (answer) reportMissingValues(operation);
            return reportUnusableUserData(answer, inLoginFlow);
        }
        account()->userName = name;
        finishUserData(inLoginFlow);
    });
}

void NMInstagramNetworkService::refreshAccountData() {
    requestAccountAccessTokenRenewal([this](bool isRenewed) {
        if (!isRenewed) return;
        requestAccountUserData(false);
        getImages();
    });
}

void NMInstagramNetworkService::getImages() {
    const auto owner = account();
    if (!owner) return;
    const auto request =
        userRequest("/media?fields=id,media_url,username,caption&access_token=" + escapedValue(owner->accessToken()));
    if (!request) return;
    send(*request, {.operation = operation, .logsParserError = true}, [](const JsonAnswer& answer) {
        if (answer)
            std::printf("\n\nINSTAGRAM RESPONSE - getImages -:\n%s\n\n", qUtf8Printable(printable(answer.json)));
    });
}

} // namespace vela
