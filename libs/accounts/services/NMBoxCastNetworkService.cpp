#include "libs/accounts/services/NMBoxCastNetworkService.h"

#include "libs/accounts/kinds/NMBoxCastAccount.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/Printable.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMBoxCastNetworkService>(NMWebServiceProvider::boxCast);

constexpr int noStaticRTMP = 802, tokenExpired = 803, unknownError = 899;
const QString recordPath = QStringLiteral("/account"), invalidToken = QStringLiteral("invalid_token");

} // namespace

QUrl NMBoxCastNetworkService::loginUrl() {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) return {};
    return endpoint("signin", "/oauth2/authorize?client_id=" + record->clientID + "&response_type=code");
}

void NMBoxCastNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const QString operation = "requestAccessTokenWith";
    const auto credential = basicAuthorizationValue();
    if (!credential) return report(ReportText::preparationFailed + methodText(operation));
    const HttpRequest request = basicAuthorizedRequest(endpoint("signin", "/oauth2/token"),
                                                       authorizationCodeRequestBody(code), *credential, "POST");
    send(request, {operation}, [=, this](const JsonAnswer& answer) {
        const auto owner = account();
        if (const auto refusal = answer.refusal()) {
            reportRefusal(*refusal);
            return requestAccountUserData(inLoginFlow); // the token from before may still be good
        }
        if (answer.text("access_token").isEmpty()) {
            if (answer) {
                logEvent("failed to request accesstoken with auth code  encountering a  unknown error.");
                reportDataNotProvided();
            }
            return reportSignInWithoutToken(answer);
        }
        logEventOfAccount("successfully requested the access token :.");
        owner->setAccessToken(answer.text("access_token"));
        owner->isTokenValid = true;
        if (!inLoginFlow) owner->dataUpdated();
        requestAccountUserData(inLoginFlow);
    });
}

// Answers whether the account's record states one.
bool NMBoxCastNetworkService::handleRecordError(const JsonAnswer& answer) {
    const QString error = answer.text("error");
    if (error.isNull()) return false;
    logKnownFailure("account details", answer);
    if (error == invalidToken)
        reportTokenExpired(tokenExpired);
    else
        report(Error(className(), 0, {{account()->uuidString(), unknownError}}));
    return true;
}

void NMBoxCastNetworkService::requestAccountUserData(bool inLoginFlow) {
    const auto request = requestWithToken("api", recordPath);
    if (!request) return;
    send(*request, {"requestAccountDetails"}, [=, this](const JsonAnswer& answer) {
        if (!answer) return reportUnusableUserData(answer, inLoginFlow);
        handleRecordError(answer);
        const auto owner = accountAs<NMBoxCastAccount>();
        owner->hasStaticRTMPFeatureAccess = true;
        const QString name = answer.text("name");
        if (name.isNull()) {
            logUnknownFailure("account details");
            reportDataNotProvided();
            if (answer.text("error") != invalidToken) reportUnusableUserData(answer, inLoginFlow);
            return;
        }
        logEventOfAccount("successfully requested account details.\nUsername = " + name + '.');
        if (!inLoginFlow && areEqualTexts(owner->userName, name)) return;
        owner->userName = name;
        finishUserData(inLoginFlow);
    });
}

void NMBoxCastNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    if (!completion) completion = [](std::optional<bool>, const Error&) {};
    const auto request = requestWithToken("api", recordPath);
    if (!request) return completion(std::nullopt, {});
    send(*request, {"checkHasTokenExpired"}, [=, this](const JsonAnswer& answer) {
        if (!answer) return completion(std::nullopt, {});
        logEvent("has successfully checked for token expiration. Details are shown in dictionary :" +
                 printable(answer.json) + '.');
        const QString error = answer.text("error");
        if (error.isNull())
            completion(false, {});
        else if (error == invalidToken && answer.status == 401)
            completion(true, networkRequestError(provider(), tokenExpired));
        else
            completion(std::nullopt, networkRequestError(provider(), unknownError));
    });
}

void NMBoxCastNetworkService::refreshAccountData() {
    checkHasTokenExpired([this](std::optional<bool> hasExpired, const Error&) {
        if (!hasExpired) return;
        if (*hasExpired) return reportTokenExpired(tokenExpired);
        account()->isTokenValid = true;
        requestAccountUserData(false);
    });
}

void NMBoxCastNetworkService::checkHasAccountStaticRTMPFeature(std::function<void(std::optional<bool>)> completion) {
    const auto request = requestWithToken("api", recordPath);
    if (!request) return completion(std::nullopt);
    send(*request, {"hasAccountStaticRTMPFeatureCheck"}, [=, this](const JsonAnswer& answer) {
        if (!answer.json.isValid()) return completion(std::nullopt);
        completion(answer && !handleRecordError(answer) && takeFeatures(answer));
    });
}

// Answers whether the add-on is among them.
bool NMBoxCastNetworkService::takeFeatures(const JsonAnswer& answer) {
    const auto features = stringListValue(answer.object.value("feature_flags"));
    if (!features) {
        logUnknownFailure("account details");
        reportDataNotProvided();
        return false;
    }
    const bool isEnabled = features->contains("static_rtmp");
    accountAs<NMBoxCastAccount>()->hasStaticRTMPFeatureAccess = isEnabled;
    if (isEnabled)
        finishUserData(false);
    else
        postAccountError(noStaticRTMP);
    return isEnabled;
}

} // namespace vela
