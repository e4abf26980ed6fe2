#include "libs/accounts/services/NMNetworkService.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/Printable.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Json.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

using enum NMWebServiceProvider;

// How a service reports answers that it can't use. Of no answer and of an empty one all tell the user.
struct AnswerRules {
    NMWebServiceProvider provider;
    const char* missingValues; // follows ReportText::missingValues; %1 is the operation, %2 the service
    bool tellsUserOfUnreadable = false;
};

constexpr auto briefly = " for %1", withService = "for %1 method and service %2.";

const AnswerRules answerRules[] = {
    {youtube, briefly, true}, {vimeo, briefly, true}, {nembaConnect, briefly},
    {instagram, briefly},     {twitter, briefly},     {zoom, " for %1 method and service %2."},
    {twitch, briefly},        {boxCast, withService}, {screen9, withService},
    {periscope, withService},
};

AnswerRules rulesOf(NMWebServiceProvider provider) {
    const auto found = std::ranges::find(answerRules, provider, &AnswerRules::provider);
    return found == std::end(answerRules) ? AnswerRules{provider, briefly} : *found;
}

} // namespace

Ref<NMNetworkService> NMNetworkService::makeFor(const Ref<NMAccount>& account) {
    const auto service = Registry::shared().make(QString::number(int(account->serviceType())), account);
    return service ? service : make<NMNetworkService>(account);
}

NMNetworkService::NMNetworkService(const Ref<NMAccount>& account)
    : account_(account), provider_(account ? account->serviceType() : notDefined) {}

void NMNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    if (completion) completion(false, {});
}

void NMNetworkService::requestAccountAccessTokenRenewal(RenewalCompletion completion) {
    {
        std::lock_guard lock(renewalMutex_);
        awaitingRenewal_.append(std::move(completion));
        if (awaitingRenewal_.size() > 1) return;
    }
    renewAccessToken([self = refOf(this)](bool isRenewed) {
        std::unique_lock lock(self->renewalMutex_);
        const auto waiting = std::exchange(self->awaitingRenewal_, {});
        lock.unlock();
        for (const auto& each : waiting)
            if (each) each(isRenewed);
    });
}

HttpRequest NMNetworkService::basicAuthorizedRequest(const QUrl& url, const QByteArray& body,
                                                     const QByteArray& credential, const QByteArray& method) {
    return {.url = url, .method = method, .headers = {{"Authorization", "Basic " + credential}}, .body = body};
}

HttpRequest NMNetworkService::bearerAuthorizedRequest(const QUrl& url, const QString& token, const QByteArray& body,
                                                      const QByteArray& method) {
    return {.url = url, .method = method, .headers = {{"Authorization", "Bearer " + token.toUtf8()}}, .body = body};
}

std::optional<HttpRequest> NMNetworkService::jsonRequest(const QUrl& url, const QVariantMap& parameters,
                                                         const QByteArray& method) {
    const auto body = writeJson(parameters, true);
    if (!body) return std::nullopt;
    return HttpRequest{.url = url,
                       .method = method,
                       .headers = {{"Content-Type", "application/json"}, {"Accept", "application/json"}},
                       .body = *body};
}

HttpRequest NMNetworkService::formRequest(const QUrl& url, const QByteArray& body) {
    return {
        .url = url, .method = "POST", .headers = {{"content-type", "application/x-www-form-urlencoded"}}, .body = body};
}

void NMNetworkService::send(HttpRequest request, const Expected& expected, AnswerHandler handler) {
    sendToService(std::move(request), [self = refOf(this), kept = account(), expected,
                                       handler = std::move(handler)](Result<HttpAnswer> result) {
        JsonAnswer answer = JsonAnswer::of(result);
        if (expected.shape == Expected::Json && answer.failure == JsonAnswer::NotAnObject)
            answer.failure = JsonAnswer::None;
        constexpr int tooManyRequests = 429; // it will answer again in a while, as after an outage
        const bool hasAnswered = answer.status > 0 && answer.status < 500 && answer.status != tooManyRequests;
        if (const auto owner = self->account()) owner->noteContact(hasAnswered);
        if (!answer && expected.shape != Expected::Status) self->reportFailure(answer, expected);
        handler(answer);
    });
}

void NMNetworkService::reportFailure(JsonAnswer& answer, const Expected& expected) {
    if (answer.failure == JsonAnswer::Transport) {
        answer.hasToldUser = true;
        QVariantMap userInfo{{ErrorDescriptionKey, getStringKeyFor(provider_)},
                             {ErrorFailureReasonKey, answer.error.localizedDescription()}};
        if (NMAccountManager::shared().accountExists(account())) userInfo.insert(AccountOutageKey, true);
        return handleError(userInfo);
    }
    if (answer.failure == JsonAnswer::NoData)
        report(ReportText::noData);
    else if (answer.failure == JsonAnswer::NotAnObject)
        reportMissingValues(expected.operation);
    else if (expected.logsParserError)
        report(ReportText::notJson + " for " + providerText() +
               " with error description: " + answer.error.localizedDescription());
    else
        report(ReportText::notJson + " for " + providerText());
    answer.hasToldUser = answer.failure == JsonAnswer::NoData || rulesOf(provider_).tellsUserOfUnreadable;
    if (answer.hasToldUser) tellWhy(answer.refusal(), NMAccountsInternalError::unknownProviderError);
}

void NMNetworkService::checkTokenByStatus(const HttpRequest& request, int expiredError, int unknownError,
                                          TokenCheckCompletion completion) {
    send(request, {.shape = Expected::Status}, [=, this](const JsonAnswer& answer) {
        std::optional<bool> hasExpired;
        Error error;
        if (answer.status == 200 || answer.status == 401) hasExpired = answer.status == 401;
        if (answer.status == 0)
            report(ReportText::missingValues + methodText("checkHasTokenExpired"));
        else if (answer.status != 200)
            error = networkRequestError(provider_, answer.status == 401 ? expiredError : unknownError);
        if (completion) completion(hasExpired, error);
    });
}

std::optional<NMWebServiceClientCredentials> NMNetworkService::credentials() const {
    const auto owner = account();
    return owner ? owner->registeredCredentials() : std::nullopt;
}

std::optional<NMWebServiceClientCredentials> NMNetworkService::completeCredentials() const {
    const auto record = credentials();
    return record && record->isComplete() ? record : std::nullopt;
}

std::optional<QByteArray> NMNetworkService::basicAuthorizationValue() const {
    const auto record = completeCredentials();
    if (!record) return std::nullopt;
    return (record->clientID + ':' + record->clientSecret).toUtf8().toBase64();
}

QUrl NMNetworkService::endpoint(const QString& role, const QString& rest) const {
    return WebServices::shared().url(provider_, role, rest);
}

QString NMNetworkService::scope(const QString& usual) const {
    return WebServices::shared().scope(provider_, usual);
}

QUrl NMNetworkService::authorizationUrl(const QString& role, const QString& path,
                                        const std::optional<QString>& scope) const {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) return {};
    return endpoint(role,
                    path + '?' + joinQuery(authorizationQueryItems(record->clientID, record->redirectURI, scope)));
}

std::optional<HttpRequest> NMNetworkService::requestWithToken(const QString& role, const QString& rest,
                                                              std::source_location where) {
    const auto owner = account();
    const QUrl url = endpoint(role, rest);
    if (owner && !owner->accessToken().isNull() && url.isValid())
        return bearerAuthorizedRequest(url, owner->accessToken());
    reportPreparationFailure(where);
    return std::nullopt;
}

QString NMNetworkService::providerText() const {
    return account() ? getStringKeyFor(provider_) : QStringLiteral("nil");
}

QString NMNetworkService::methodText(const QString& operation) const {
    return QString(withService).arg(operation, providerText());
}

bool NMNetworkService::takeTokens(const JsonAnswer& answer) {
    const QString accessToken = answer.text("access_token"), refreshToken = answer.text("refresh_token");
    if (accessToken.isEmpty() || refreshToken.isNull()) return false;
    account()->setAccessToken(accessToken);
    account()->setRefreshToken(refreshToken);
    return true;
}

std::optional<Refusal> NMNetworkService::refusalOfRenewal(const JsonAnswer& answer) {
    auto refusal = answer.refusal();
    if (refusal && refusal->reason == u"unauthorized_client") refusal->reason = "invalid_grant";
    return refusal;
}

void NMNetworkService::forgetRefusedToken(const QString& sent, const JsonAnswer& answer) {
    const auto refusal = refusalOfRenewal(answer);
    const bool isRefused = refusal && !answer.object.isEmpty() && !refusal->concernsRegistration() &&
                           (answer.status == 400 || answer.status == 401);
    const bool isStillInUse = account()->refreshToken() == sent; // the user may have signed in again meanwhile
    if (isRefused && isStillInUse) account()->setRefreshToken(QStringLiteral(""));
}

bool NMNetworkService::mergeIntoDuplicate() {
    const auto owner = account(), stored = owner->findDuplicate();
    if (!stored) return false;
    stored->renewFrom(*owner);
    return true;
}

void NMNetworkService::logEvent(const QString& event) const {
    NMAccountLog::log(providerText() + " account " + event);
}

void NMNetworkService::logEventOfAccount(const QString& event) const {
    logEvent(':' + account()->description() + ' ' + event);
}

void NMNetworkService::logKnownFailure(const QString& what, const JsonAnswer& answer) const {
    logEvent("failed to request " + what +
             " encountering an know error. Details are shown in dictionary :" + printable(answer.json) + '.');
}

void NMNetworkService::logUnknownFailure(const QString& what) const {
    logEvent("failed to request " + what + " encountering an unknown error.");
}

void NMNetworkService::announceAccountChange() const {
    NotificationCenter::shared().post(traitsOf(provider_).accountDidChangeNotificationString);
}

void NMNetworkService::finishUserData(bool inLoginFlow) {
    const auto owner = account();
    if (!owner) return;
    if (inLoginFlow) return owner->creationFinished([self = refOf(this)] { self->announceAccountChange(); });
    owner->dataUpdated();
    announceAccountChange();
}

void NMNetworkService::postAccountError(int code) {
    const auto owner = account();
    if (owner && !owner->uuid().isNull())
        NotificationCenter::shared().post(NMAccountErrorNotification, nullptr, {{owner->uuidString(), code}});
}

void NMNetworkService::reportTokenExpired(int code) {
    postAccountError(code);
    if (const auto owner = account()) owner->isTokenValid = false;
}

void NMNetworkService::reportFailedRenewal(int code) {
    const auto owner = account();
    if (owner && owner->contact() != NMAccount::Contact::Silent) reportTokenExpired(code);
}

void NMNetworkService::handleError(const QVariantMap& userInfo) {
    NotificationCenter::shared().post(NMAccountErrorNotification, this, userInfo);
}

void NMNetworkService::handleError(const QString& title, const QString& message) {
    handleError({{ErrorDescriptionKey, title}, {ErrorFailureReasonKey, message}});
}

void NMNetworkService::handleErrorViaSupport(NMAccountsInternalError error) {
    std::puts("\n+++++++ YT Contact Support Error +++++++\n");
    handleError(traitsOf(provider_).titleName, internalError(error).localizedDescription());
}

void NMNetworkService::reportToUser(const Error& error) {
    userConsumableErrorReport = error;
    NotificationCenter::shared().post(NMAccountErrorNotification, nullptr, error.userInfo());
}

void NMNetworkService::report(const Error& error, std::source_location where) {
    developerConsumableErrorReport = error;
    if (error) NMAccountLog::logWithLocation(error.localizedDescription(), where);
}

void NMNetworkService::report(const QString& text, std::source_location where) {
    report(errorWithDescription(text), where);
}

void NMNetworkService::reportPreparationFailure(std::source_location where) {
    report(ReportText::preparationFailed + " for " + providerText(), where);
}

void NMNetworkService::reportUnprepared(const QString& text, std::source_location where) {
    report(text, where);
    if (const auto owner = account(); owner && !owner->isServiceSetUp())
        return handleError(getStringKeyFor(provider_) + " is not set up on this computer",
                           setUpInstructions(provider_));
    handleErrorViaSupport(NMAccountsInternalError::unknown);
}

void NMNetworkService::reportDataNotProvided(std::source_location where) {
    report(ReportText::notProvided + " for " + providerText(), where);
}

void NMNetworkService::reportMissingValues(const QString& operation, std::source_location where) {
    QString wording = rulesOf(provider_).missingValues;
    report(ReportText::missingValues + wording.replace("%1", operation).replace("%2", providerText()), where);
}

void NMNetworkService::reportSignInWithoutToken(const JsonAnswer& answer) {
    if (!answer.hasToldUser) tellWhy(answer.refusal(), NMAccountsInternalError::noTokenProvided);
}

void NMNetworkService::reportUnusableUserData(const JsonAnswer& answer, bool inLoginFlow) {
    if (inLoginFlow && !answer.hasToldUser) tellWhy(answer.refusal(), NMAccountsInternalError::unknownProviderError);
}

void NMNetworkService::tellWhy(const std::optional<Refusal>& refusal, NMAccountsInternalError otherwise) {
    refusal ? reportRefusal(*refusal) : handleErrorViaSupport(otherwise);
}

void NMNetworkService::reportRefusal(const Refusal& refusal, std::source_location where) {
    const auto owner = account();
    const QString name = owner ? owner->userName() : QString(), service = getStringKeyFor(provider_);
    const bool isOutage = refusal.status >= 500;
    const QString event = isOutage ? " does not answer" : " has refused a request";
    report(service + event + ": " + printable(refusal.text), where);
    QVariantMap userInfo{{ErrorDescriptionKey, service + (name.isEmpty() ? "" : " (" + name + ')') + event},
                         {ErrorFailureReasonKey, refusal.text},
                         {ErrorRecoverySuggestionKey, refusal.advice(provider_)}};
    if (isOutage && NMAccountManager::shared().accountExists(owner)) userInfo.insert(AccountOutageKey, true);
    handleError(userInfo);
}

} // namespace vela
