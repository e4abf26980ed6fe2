#include "libs/accounts/services/NMNembaConnectNetworkService.h"

#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountResources.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMNembaConnectNetworkService>(NMWebServiceProvider::nembaConnect);

// The sign-in page's address. Its first argument is the client ID, the second the redirect address.
QString loginUrlFormat() {
    const UserDefaults& defaults = UserDefaults::standard();
    const QString custom = defaults.boolValue("Debug") ? defaults.stringValue("NembaConnectLoginURL") : QString();
    if (custom.isEmpty())
        return WebServices::shared().address(NMWebServiceProvider::nembaConnect, "web",
                                             "/oauth/authorize/?client_id=%1$@&redirect_uri=%2$@&response_type=code");
    NMAccountLog::log("Using custom NembaConnectLoginURL: " + custom);
    return custom;
}

} // namespace

QUrl NMNembaConnectNetworkService::loginUrl() {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) return {};
    QUrl url(loginUrlFormat().replace("%1$@", record->clientID).replace("%2$@", record->redirectURI), QUrl::StrictMode);
    if (url.isValid() && url.hasQuery() && !record->redirectURIState.isNull())
        url.setQuery(url.query(QUrl::FullyEncoded) + '&' + joinQuery({{"state", record->redirectURIState}}));
    return url;
}

// The service wants to know which application asks. That the request can't be made is logged.
std::optional<HttpRequest> NMNembaConnectNetworkService::identified(HttpRequest request) {
    const QString identifier = NMAccountResources::appId(), version = NMAccountResources::appVersion();
    if (!request.url.isValid() || identifier.isNull() || version.isNull()) {
        reportPreparationFailure();
        return std::nullopt;
    }
    request.headers.set("X-Nemba-App-Identifier", identifier.toUtf8());
    request.headers.set("X-Nemba-App-Version", version.toUtf8());
    return request;
}

void NMNembaConnectNetworkService::requestAccountAccessTokenWith(const QString& code, bool) {
    const auto record = completeCredentials();
    if (!record) return reportPreparationFailure();
    const QString body = "client_id=" + record->clientID + "&client_secret=" + escapedValue(record->clientSecret) +
                         '&' + authorizationCodeRequestBody(code) + "&redirect_uri=" + record->redirectURI;
    const auto request = identified(formRequest(endpoint("web", "/oauth/token"), body.toUtf8()));
    if (!request) return;
    const QString operation = "requestAccessTokenWith";
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        const QString token = answer.text("access_token");
        if (token.isEmpty()) {
            if (answer) reportMissingValues(operation);
            return reportSignInWithoutToken(answer);
        }
        account()->setAccessToken(token);
        requestAccountUserData(true);
    });
}

QUrl NMNembaConnectNetworkService::usernameUrl() const {
    const auto owner = account();
    const auto record = credentials();
    if (!owner || !record || record->clientID.isEmpty() || owner->accessToken().isNull()) return {};
    return endpoint("web", "/oauth/validateToken/?" +
                               joinQuery({{"client_id", record->clientID}, {"access_token", owner->accessToken()}}));
}

void NMNembaConnectNetworkService::requestAccountUserData(bool inLoginFlow) {
    const auto request = identified({.url = usernameUrl()});
    if (!request) return;
    const QString operation = "retrieveUserName";
    send(*request, {operation}, [=, this](const JsonAnswer& answer) {
        const auto user = mapValue(answer.object.value("user")), token = mapValue(answer.object.value("access_token"));
        if (!user || !token || answer.status != 200) {
            if (answer) reportMissingValues(operation);
            return reportUnusableUserData(answer, inLoginFlow);
        }
        const QString name = textOf(user->value("username")), email = textOf(user->value("email"));
        const QString userId = textOf(token->value("userId"));
        const auto owner = account();
        owner->identifier = userId;
        owner->email = email;
        owner->userName = !name.isEmpty() ? name : !email.isEmpty() ? email : userId;
        finishUserData(inLoginFlow);
    });
}

} // namespace vela
