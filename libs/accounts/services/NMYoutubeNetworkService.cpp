#include "libs/accounts/services/NMYoutubeNetworkService.h"

#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/networking/SupportAdvice.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMYoutubeNetworkService>(NMWebServiceProvider::youtube);

constexpr int tokenExpired = 201, unknownError = 299;
const QString tokenPath = QStringLiteral("/o/oauth2/token");
const QString operation = QStringLiteral("requestAccessTokenWith");
const QString lookupFailed = QStringLiteral("Unexpected error while talking to YouTube.");

QString noChannelMessage() {
    return "We are failing to load your account data.\nPlease try the following steps:\n\n1) Create a channel. Per "
           "default a account has no channel and requires the user to create one.\n\n2) Verify that your account can "
           "live stream. The live streaming feature requires phone verification." +
           supportAdvice("\n\nIf the problem persists, contact %1 .");
}

} // namespace

// Asked for consent alone, Google passes over the choice of the channel, and takes the one of the time before.
QUrl NMYoutubeNetworkService::loginUrl() {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) {
        reportUnprepared(record ? ReportText::noClientID : ReportText::noCredentials);
        return {};
    }
    return endpoint("account", "/o/oauth2/auth?response_type=code&client_id=" + record->clientID +
                                   "&redirect_uri=" + record->redirectURI +
                                   "&scope=" + scope("https://www.googleapis.com/auth/youtube").replace(' ', '+') +
                                   "&access_type=offline&state=" + PendingSignIn::state() +
                                   "&prompt=select_account%20consent");
}

std::optional<HttpRequest> NMYoutubeNetworkService::userDataUrlRequestWith(const QUrl& url, const QString& authToken,
                                                                           const QString& quotaUser) {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) {
        reportUnprepared(ReportText::noClientID);
        return std::nullopt;
    }
    const QUrl whole =
        quotaUser.isNull()
            ? url
            : QUrl(url.toString(QUrl::FullyEncoded) + "&quotaUser=" + escapedValue(quotaUser), QUrl::StrictMode);
    if (!whole.isValid()) return std::nullopt;
    return HttpRequest{
        .url = whole,
        .headers = {{"Authorization", "Bearer " + authToken.toUtf8()}, {"Client-ID", record->clientID.toUtf8()}}};
}

std::optional<NMWebServiceClientCredentials> NMYoutubeNetworkService::tokenCredentials() {
    const auto record = completeCredentials();
    if (!record) {
        reportUnprepared(ReportText::noCredentials);
        reportPreparationFailure();
    }
    return record;
}

// False when there is none, which the user has then been told.
bool NMYoutubeNetworkService::takeAccessToken(const JsonAnswer& answer, const std::optional<Refusal>& refusal) {
    if (!answer) return false;
    if (refusal) {
        reportRefusal(*refusal);
        return false;
    }
    const QString token = answer.text("access_token");
    if (token.isEmpty()) {
        report(ReportText::noAccessToken);
        reportSignInWithoutToken(answer);
        return false;
    }
    account()->setAccessToken(token);
    return true;
}

void NMYoutubeNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = tokenCredentials();
    if (!record) return;
    send(formRequest(endpoint("account", tokenPath), codeExchangeBody(*record, code)), {operation},
         [=, this](const JsonAnswer& answer) {
             const QString refreshToken = answer.text("refresh_token");
             if (!refreshToken.isNull() && !answer.refusal()) account()->setRefreshToken(refreshToken);
             if (!takeAccessToken(answer, answer.refusal())) return;
             if (!inLoginFlow) account()->dataUpdated(); // whatever becomes of the lookup
             requestAccountUserData(inLoginFlow);
         });
}

void NMYoutubeNetworkService::renewAccessToken(RenewalCompletion done) {
    const auto owner = account();
    const QString sent = owner ? owner->refreshToken() : QString();
    if (sent.isNull()) reportRefusal({"There is no permission that could be renewed.", "invalid_grant"});
    const auto record = sent.isEmpty() ? std::nullopt : tokenCredentials();
    if (!record) return done(false);
    const QString body = QStringLiteral("client_id=%1&client_secret=%2&grant_type=refresh_token&refresh_token=%3")
                             .arg(record->clientID, escapedValue(record->clientSecret), escapedValue(sent));
    send(formRequest(endpoint("account", tokenPath), body.toUtf8()), {operation}, [=, this](const JsonAnswer& answer) {
        forgetRefusedToken(sent, answer);
        const bool hasEnded = owner->refreshToken().isEmpty();
        if (hasEnded) reportTokenExpired(tokenExpired); // in one window with other accounts
        if (hasEnded || !takeAccessToken(answer, refusalOfRenewal(answer))) return done(false);
        owner->isTokenValid = true;
        owner->dataUpdated();
        announceAccountChange();
        done(true);
    });
}

std::optional<HttpRequest> NMYoutubeNetworkService::ownChannelRequest() {
    const auto owner = account();
    const bool hasToken = owner && !owner->accessToken().isNull();
    const QUrl url = endpoint("api", "/youtube/v3/channels?part=id%2Csnippet&mine=true");
    const auto request = hasToken ? userDataUrlRequestWith(url, owner->accessToken()) : std::nullopt;
    if (!request) reportPreparationFailure();
    if (!hasToken) handleErrorViaSupport(NMAccountsInternalError::unknown);
    return request;
}

void NMYoutubeNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    if (const auto request = ownChannelRequest())
        checkTokenByStatus(*request, tokenExpired, unknownError, std::move(completion));
    else if (completion)
        completion(std::nullopt, {});
}

void NMYoutubeNetworkService::refreshAccountData() {
    const auto request = ownChannelRequest();
    if (!request) return;
    checkTokenByStatus(*request, tokenExpired, unknownError, [this](std::optional<bool> hasExpired, const Error&) {
        if (hasExpired == false) account()->isTokenValid = true;
        if (hasExpired != true) return requestAccountUserData(false);
        requestAccountAccessTokenRenewal([this](bool isRenewed) {
            if (isRenewed)
                requestAccountUserData(false);
            else if (account()->isTokenValid()) // or it was told with the refusal
                reportFailedRenewal(tokenExpired);
        });
    });
}

void NMYoutubeNetworkService::requestAccountUserData(bool inLoginFlow) {
    retrieveUserName(inLoginFlow, true);
}

void NMYoutubeNetworkService::retrieveUserName(bool inLoginFlow, bool mayRenew) {
    const auto request = ownChannelRequest();
    if (!request) return;
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        if (!answer) return;
        const auto refusal = answer.refusal();
        if (!refusal) return takeChannel(answer.object) ? finishUserData(inLoginFlow) : void();
        if (!mayRenew || answer.status != 401) return reportRefusal(*refusal);
        requestAccountAccessTokenRenewal([=, this](bool isRenewed) {
            if (isRenewed) retrieveUserName(inLoginFlow, false);
        });
    });
}

bool NMYoutubeNetworkService::takeChannel(const QVariantMap& response) {
    const auto items = listValue(response.value("items"));
    if (!items) {
        reportMissingValues("youtube items.");
        handleError(lookupFailed, noChannelMessage());
        return false;
    }
    const QVariantMap channel = items->value(0).toMap(), snippet = channel.value("snippet").toMap();
    const QString title = textOf(snippet.value("title"));
    if (title.isNull()) {
        reportMissingValues("retrieveUserName");
        handleErrorViaSupport(NMAccountsInternalError::unknownProviderError);
        return false;
    }
    const auto owner = account();
    if (const QString id = textOf(channel.value("id")); !id.isNull()) owner->identifier = id;
    const QString picture = textOf(snippet.value("thumbnails").toMap().value("medium").toMap().value("url"));
    if (!picture.isNull()) owner->userImageURL = picture;
    owner->userName = title;
    return true;
}

} // namespace vela
