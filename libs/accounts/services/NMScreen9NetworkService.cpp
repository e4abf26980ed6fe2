#include "libs/accounts/services/NMScreen9NetworkService.h"

#include "libs/accounts/kinds/NMScreen9Account.h"
#include "libs/accounts/web/OAuth2.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMScreen9NetworkService>(NMWebServiceProvider::screen9);

constexpr int tokenExpired = 1001, unknownError = 1099;
const QString tokenPath = QStringLiteral("/oauth2/token?");
const QString lookup = QStringLiteral("requestAccountDetails");
const QString incompleteAnswer =
    QStringLiteral("The server from the account provider has not responded with all necessary informations in order to "
                   "create a account. Please try again later. If the issue persists contact support. ");

std::optional<NMScreen9WebAccount> webAccountOf(const QVariantMap& entry) {
    const QVariantMap account = entry.value("account").toMap(), user = entry.value("user").toMap();
    const auto id = wholeNumberOf(account.value("id"));
    const QString name = textOf(account.value("name"));
    if (!id || name.isNull()) return std::nullopt;
    const NMScreen9WebAccount whole{.accountId = QString::number(*id),
                                    .accountName = name,
                                    .username = textOf(user.value("name")),
                                    .email = textOf(user.value("email")),
                                    .userId = textOf(user.value("id"))};
    const bool hasUser = !whole.username.isNull() && !whole.email.isNull() && !whole.userId.isNull();
    return hasUser ? whole : NMScreen9WebAccount{.accountId = whole.accountId, .accountName = name};
}

} // namespace

QUrl NMScreen9NetworkService::loginUrl() {
    return authorizationUrl("oauth", "/oauth2/authorize", scope("restapi"));
}

QUrl NMScreen9NetworkService::tokenRequest(const QString& authorizationCode) const {
    const auto record = completeCredentials();
    if (!record) return {};
    return endpoint("oauth", tokenPath + joinQuery(tokenQueryItems(record->clientID, record->clientSecret,
                                                                   record->redirectURI, authorizationCode)));
}

QUrl NMScreen9NetworkService::refreshTokenRequest() const {
    const auto owner = account();
    const auto record = completeCredentials();
    if (!owner || !record || owner->refreshToken().isNull()) return {};
    return endpoint("oauth", tokenPath + joinQuery({{"grant_type", "refresh_token"},
                                                    {"refresh_token", owner->refreshToken()},
                                                    {"client_id", record->clientID},
                                                    {"client_secret", record->clientSecret}}));
}

void NMScreen9NetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const QString operation = "requestAccessTokenWith";
    const QUrl url = tokenRequest(code);
    if (!url.isValid()) return report(ReportText::preparationFailed + methodText(operation));
    send({.url = url}, {operation}, [=, this](const JsonAnswer& answer) {
        if (answer.failure == JsonAnswer::NotJson) return handleResponseError(answer.status);
        if (!answer) return reportSignInWithoutToken(answer);
        const auto owner = account();
        if (const auto refusal = answer.refusal()) return reportRefusal(*refusal);
        if (!takeTokens(answer)) {
            logUnknownFailure("account tokens");
            return handleResponseError(answer.status);
        }
        logEventOfAccount("successfully requested the access token.");
        owner->isTokenValid = true;
        if (!inLoginFlow) owner->dataUpdated(); // whatever becomes of the lookup
        requestAccountUserData(inLoginFlow);
    });
}

void NMScreen9NetworkService::renewAccessToken(RenewalCompletion done) {
    const QUrl url = refreshTokenRequest();
    if (!url.isValid()) {
        reportPreparationFailure();
        return done(false);
    }
    send({.url = url}, {"requestNewAccessToken"}, [=, this](const JsonAnswer& answer) {
        const bool isRenewed = takeTokens(answer);
        if (isRenewed) {
            logEvent("successfully renewed the access token.");
            account()->isTokenValid = true;
            finishUserData(false);
        } else if (answer) {
            logUnknownFailure("renewed token");
            reportDataNotProvided();
        }
        done(isRenewed);
    });
}

void NMScreen9NetworkService::refreshAccountData() {
    if (const auto owner = account()) owner->isTokenValid = true;
    requestAccountUserData(false);
}

void NMScreen9NetworkService::requestAccountUserData(bool inLoginFlow) {
    retrieveWebAccounts(inLoginFlow, true);
}

void NMScreen9NetworkService::retrieveWebAccounts(bool inLoginFlow, bool mayRenew) {
    const auto request = requestWithToken("api", "/access");
    if (!request) return;
    send(*request, {lookup, Expected::Json}, [=, this](const JsonAnswer& answer) {
        if (answer.status == 401 && !answer.text("error").isNull())
            return handleRefusedToken(answer, inLoginFlow, mayRenew);
        const auto entries = objectsOf(answer.json);
        if (!entries) {
            if (answer) reportMissingValues(lookup);
            if (!inLoginFlow) announceAccountChange(); // the account's details wait for the end of a reload
            return reportUnusableUserData(answer, inLoginFlow);
        }
        if (!entries->isEmpty() && takeWebAccounts(*entries)) return finishUserData(inLoginFlow);
        handleResponseError(answer.status);
        if (entries->isEmpty()) report(incompleteAnswer + methodText(lookup));
    });
}

void NMScreen9NetworkService::handleRefusedToken(const JsonAnswer& answer, bool inLoginFlow, bool mayRenew) {
    logKnownFailure("account details", answer);
    if (const QString error = answer.text("error"); error != u"AuthExpired" && error != u"AuthFailed") {
        report(Error(className(), 0, {{account()->uuidString(), unknownError}}));
        return handleResponseError(answer.status);
    }
    if (!mayRenew) return reportTokenExpired(tokenExpired);
    requestAccountAccessTokenRenewal([=, this](bool isRenewed) {
        if (isRenewed)
            retrieveWebAccounts(inLoginFlow, false);
        else
            reportFailedRenewal(tokenExpired);
    });
}

// Answers whether one is chosen. A choice that is no longer listed stays as it is.
bool NMScreen9NetworkService::takeWebAccounts(const QList<QVariantMap>& entries) {
    QList<NMScreen9WebAccount> webAccounts;
    for (const QVariantMap& entry : entries)
        if (const auto webAccount = webAccountOf(entry)) webAccounts.append(*webAccount);
    const auto owner = accountAs<NMScreen9Account>();
    owner->webAccounts = webAccounts;
    if (owner->accountId().isNull() && !webAccounts.isEmpty()) {
        selectWebAccount(webAccounts.first());
        keepChoiceOfKnownUser();
    }
    const QString chosen = owner->accountId;
    for (const NMScreen9WebAccount& webAccount : std::as_const(webAccounts))
        if (areEqualTexts(webAccount.accountId, chosen)) selectWebAccount(webAccount);
    return !owner->accountId().isNull();
}

// After a new sign-in, which renews the account that its user has already.
void NMScreen9NetworkService::keepChoiceOfKnownUser() {
    const auto owner = accountAs<NMScreen9Account>();
    const auto known = std::static_pointer_cast<NMScreen9Account>(owner->findDuplicate());
    if (!known || known->accountId().isNull()) return;
    owner->accountId = known->accountId;
    owner->accountName = known->accountName;
    owner->userId = known->userId;
}

void NMScreen9NetworkService::selectWebAccount(const NMScreen9WebAccount& webAccount) {
    const auto owner = accountAs<NMScreen9Account>();
    if (!owner) return;
    owner->accountId = webAccount.accountId;
    owner->accountName = webAccount.accountName;
    owner->email = webAccount.email;
    owner->userId = webAccount.userId;
    owner->userName = webAccount.username;
}

void NMScreen9NetworkService::handleResponseError(int statusCode) {
    const QString details =
        QStringLiteral("\nFailed service: %1.\nStatus code:%2.").arg(providerText()).arg(statusCode);
    reportToUser(errorWithDescription(incompleteAnswer + details));
    report(ReportText::notProvided + details);
}

} // namespace vela
