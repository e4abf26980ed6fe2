#include "libs/accounts/services/NMTwitterNetworkService.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/kinds/NMTwitterAccount.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/Printable.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Desktop.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMTwitterNetworkService>(NMWebServiceProvider::twitter);

constexpr Seconds timeout{10};

} // namespace

// Sends a signed request; nothing without a consumer. The user is told when no answer comes, the handler when one does.
void NMTwitterNetworkService::fetch(const QByteArray& method, const QString& path,
                                    const std::optional<OAuth1Token>& token,
                                    std::function<void(const HttpAnswer&)> handler) {
    const auto owner = accountAs<NMTwitterAccount>();
    const auto consumer = owner ? owner->twitterConsumer() : std::nullopt;
    if (!consumer) return;
    const HttpRequest request{
        .url = endpoint("api", path), .method = method, .timeout = timeout, .ignoresCaches = true};
    sendToService(signedRequest(request, *consumer, token),
                  [self = refOf(this), owner, handler = std::move(handler)](const Result<HttpAnswer>& answer) {
                      if (answer)
                          handler(*answer);
                      else
                          self->reportToUser(JsonAnswer::of(answer).error);
                  });
}

void NMTwitterNetworkService::requestAccessPin() {
    fetch("POST", "/oauth/request_token", std::nullopt, [this](const HttpAnswer& answer) {
        if (const auto refusal = JsonAnswer::of(answer).refusal()) return reportRefusal(*refusal);
        const auto token = OAuth1Token::fromAnswer(answer.body);
        if (!token) return reportFailedSignIn(answer.body);
        accountAs<NMTwitterAccount>()->oaToken = token;
        Queue::main().async(
            [page = endpoint("api", "/oauth/authorize?oauth_token=" + escapedValue(token->key))] { openURL(page); });
    });
}

void NMTwitterNetworkService::requestAccessTokenWith(const QString& pin) {
    const auto owner = accountAs<NMTwitterAccount>();
    auto requestToken = owner ? owner->oaToken() : std::nullopt;
    if (!requestToken) return;
    requestToken->verifier = pin;
    fetch("POST", "/oauth/access_token", requestToken, [=, this](const HttpAnswer& answer) {
        const bool isPinWrong = answer.status == 401;
        if (const auto refusal = JsonAnswer::of(answer).refusal(); refusal && !isPinWrong)
            return reportRefusal(*refusal);
        const auto token = OAuth1Token::fromAnswer(answer.body);
        if (isPinWrong || !token) return reportFailedSignIn(answer.body);
        owner->oaToken = token;
        NMAccountLog::logWithLocation("Twitter got OA access token");
        verifyUsername();
    });
}

void NMTwitterNetworkService::reportFailedSignIn(const QByteArray& answer) {
    const auto application = NMAccountManager::shared().delegateOfAppIdentification();
    const QString recovery =
        "Following solutions might resolve the issue:\n1) Login at a later time\n2) Check your PIN "
        "number.\n3) Re-login in your default browser and then try to login with " +
        (application ? application->appName() : "Host App") + '.';
    const QString reason = "Twitter server returned with error message:" + printableBody(answer) + '.';
    reportToUser(Error({}, 0,
                       {{ErrorDescriptionKey, "Twitter sign in failed."},
                        {ErrorFailureReasonKey, reason},
                        {ErrorRecoverySuggestionKey, recovery}}));
}

void NMTwitterNetworkService::verifyUsername() {
    const auto owner = accountAs<NMTwitterAccount>();
    fetch("GET", "/1.1/account/verify_credentials.json", owner->oaToken, [=, this](const HttpAnswer& response) {
        const JsonAnswer answer = JsonAnswer::of(response);
        const QString name = answer.text("screen_name");
        if (answer.status >= 400) {
            report("The account username request failed. for " + providerText());
        } else if (!answer.json.isValid()) {
            report(ReportText::notJson + " for " + providerText());
        } else if (name.isNull()) {
            reportMissingValues("verifyUsernameTicketDidFinish");
        } else {
            owner->userName = name;
            logEventOfAccount("got username :" + name);
            return owner->creationFinished(
                [] { NotificationCenter::shared().post(NMAccountLoginDidFinishNotification); });
        }
        reportUnusableUserData(answer, true);
    });
}

} // namespace vela
