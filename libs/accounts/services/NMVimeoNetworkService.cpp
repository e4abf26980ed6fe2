#include "libs/accounts/services/NMVimeoNetworkService.h"

#include "libs/accounts/signin/PendingSignIn.h"
#include "libs/accounts/web/OAuth2.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMVimeoNetworkService>(NMWebServiceProvider::vimeo);

} // namespace

QUrl NMVimeoNetworkService::loginUrl() {
    const auto record = credentials();
    if (!record || record->clientID.isEmpty()) {
        reportUnprepared(record ? ReportText::noClientID : ReportText::noCredentials);
        return {};
    }
    return endpoint("api", "/oauth/authorize?response_type=code&client_id=" + record->clientID + "&redirect_uri=" +
                               record->redirectURI + "&scope=" + scope("public upload").replace(' ', "%20") +
                               "&state=" + PendingSignIn::state());
}

void NMVimeoNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = completeCredentials();
    if (!record) {
        reportUnprepared(ReportText::noCredentials);
        return reportPreparationFailure();
    }
    send(formRequest(endpoint("api", "/oauth/access_token"), codeExchangeBody(*record, code)),
         {"requestAccessTokenWith"}, [=, this](const JsonAnswer& answer) {
             if (!answer) return;
             if (const auto refusal = answer.refusal()) return reportRefusal(*refusal);
             const QString token = answer.text("access_token");
             if (token.isEmpty()) {
                 report(ReportText::noAccessToken);
                 return reportSignInWithoutToken(answer);
             }
             account()->setAccessToken(token);
             updateAccount(answer.object.value("user").toMap());
             finishUserData(inLoginFlow);
         });
}

void NMVimeoNetworkService::updateAccount(const QVariantMap& user) {
    const QStringList parts = textOf(user.value("uri")).split('/');
    if (parts.size() == 3 && parts[1] == u"users") account()->identifier = parts[2];
    if (const QString name = textOf(user.value("name")); !name.isNull()) account()->userName = name;
}

void NMVimeoNetworkService::refreshAccountData() {
    if (const auto owner = account()) owner->isTokenValid = true;
}

} // namespace vela
