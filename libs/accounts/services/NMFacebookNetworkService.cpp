#include "libs/accounts/services/NMFacebookNetworkService.h"

#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/networking/SupportAdvice.h"

namespace vela {

namespace {

const bool registered = addNetworkService<NMFacebookNetworkService>(NMWebServiceProvider::facebook);

constexpr int unknownError = 599;

QString permissionReport(const QString& userName, const QString& identifier, const QList<QVariantMap>& permissions) {
    QString report = userName.isNull() ? QString() : "Username: " + userName + '\n';
    report += "ID: " + identifier + "\n\nPermissions:\n";
    for (const QVariantMap& entry : permissions) {
        const QString name = textOf(entry.value("permission")), status = textOf(entry.value("status"));
        if (!name.isNull() && !status.isNull()) report += '\t' + name + ":\t" + status + '\n';
    }
    return report + '\n';
}

} // namespace

Ref<NMFacebookAccount> NMFacebookNetworkService::facebookAccount() const {
    return std::dynamic_pointer_cast<NMFacebookAccount>(account());
}

// Service and account live until the handler has returned.
void NMFacebookNetworkService::ask(const FacebookLogin& login, const QString& path,
                                   const FacebookLogin::Parameters& parameters, FacebookLogin::Completion handler) {
    login.request(path, parameters,
                  [self = refOf(this), kept = account(), handler = std::move(handler)](const auto& answer) {
                      if (kept) kept->noteContact(bool(answer));
                      handler(answer);
                  });
}

void NMFacebookNetworkService::reportRequestError(const Error& error) {
    QVariantMap userInfo{{ErrorFailureReasonKey, error.localizedDescription()}};
    if (const QString advice = error.localizedRecoverySuggestion(); !advice.isEmpty())
        userInfo.insert(
            {{ErrorDescriptionKey, "Facebook has refused a request"}, {ErrorRecoverySuggestionKey, advice}});
    reportToUser(Error({}, 0, userInfo));
}

QUrl NMFacebookNetworkService::loginUrl() {
    if (!credentials()) return {};
    const QUrl url = authorizationUrl("web", "/v3.2/dialog/oauth", scope(NMFacebookAccount::permissions().join(',')));
    if (!url.isValid()) {
        report("The facebook login url could not be created.");
        return url;
    }
    // Else Facebook never asks again for what was declined once.
    return QUrl(url.toString(QUrl::FullyEncoded) + "&auth_type=rerequest", QUrl::StrictMode);
}

void NMFacebookNetworkService::requestAccountAccessTokenWith(const QString& code, bool inLoginFlow) {
    const auto record = credentials();
    if (!record) return;
    const FacebookToken codeToken{.code = code,
                                  .redirectURL = record->redirectURI,
                                  .permissions = scope(NMFacebookAccount::permissions().join(','))};
    requestFacebookAccessToken(codeToken, [=, this](std::optional<FacebookToken> token) {
        if (token)
            retrieveUserDataFor(*token, inLoginFlow);
        else
            report("The Facebook access token request received no access token.");
    });
}

std::optional<FacebookLogin::Parameters> NMFacebookNetworkService::accessTokenParams(const QString& code,
                                                                                     const QString& redirectUrl) {
    if (const auto record = completeCredentials())
        return FacebookLogin::Parameters{{"client_id", record->clientID},
                                         {"redirect_uri", redirectUrl},
                                         {"client_secret", record->clientSecret},
                                         {"code", code}};
    report(ReportText::noCredentials);
    return std::nullopt;
}

void NMFacebookNetworkService::requestFacebookAccessToken(
    const FacebookToken& codeToken, std::function<void(std::optional<FacebookToken>)> completion) {
    const auto owner = facebookAccount();
    const auto login = owner ? owner->facebookLoginAccountFrom(codeToken) : std::nullopt;
    if (!login) return completion(std::nullopt);
    const QString noToken = ReportText::noData + "Facebook access token request received no data.";
    const bool isCode = codeToken.text.isNull() && !codeToken.code.isNull() && !codeToken.redirectURL.isNull();
    const auto parameters = isCode ? accessTokenParams(codeToken.code, codeToken.redirectURL) : std::nullopt;
    if (!parameters) {
        report(noToken);
        return completion(std::nullopt);
    }
    ask(*login, "oauth/access_token", *parameters, [=, this](const Result<QVariantMap>& answer) {
        const QString text = textOf(answer.valueOr({}).value("access_token"));
        if (!text.isEmpty()) return completion(FacebookToken{.text = text, .permissions = codeToken.permissions});
        if (answer) {
            report(noToken);
            tellWhy(Refusal::in(*answer, 0), NMAccountsInternalError::noTokenProvided);
        } else {
            reportRequestError(answer.error());
        }
        completion(std::nullopt);
    });
}

void NMFacebookNetworkService::requestAccountUserData(bool inLoginFlow) {
    const auto owner = facebookAccount();
    if (const auto token = owner ? owner->facebookLoginAuthToken() : std::nullopt)
        retrieveUserDataFor(*token, inLoginFlow);
}

void NMFacebookNetworkService::retrieveUserDataFor(const FacebookToken& token, bool isLoginFlow) {
    const auto owner = facebookAccount();
    const auto login = owner ? owner->facebookLoginAccountFrom(token) : std::nullopt;
    if (!login) return;
    ask(*login, "me", {}, [=, this](const Result<QVariantMap>& answer) {
        if (!answer) return reportRequestError(answer.error());
        const QString name = textOf(answer->value("name")), id = textOf(answer->value("id"));
        if (name.isNull() || id.isNull()) {
            reportMissingValues("retrieveUserDataFor");
            if (isLoginFlow) tellWhy(Refusal::in(*answer, 0), NMAccountsInternalError::unknownProviderError);
            return;
        }
        if (!owner->identifier().isNull() && owner->identifier() != id) return reportOtherUser(name);
        if (owner->userName() != name) owner->willBeDeleted(); // no token stays behind under a former name
        owner->identifier = id;
        owner->userName = name;
        // Tokens are filed by name, and a namesake, who will not be added, must not replace that of a stored account.
        const auto stored = owner->findDuplicate();
        if (!isLoginFlow || !stored || !owner->isNamesakeOf(*stored)) owner->setFacebookLoginAuthToken(token);
        owner->isTokenValid = true;
        if (isLoginFlow && stored) stored->dataUpdated();
        if (isLoginFlow) return finishUserData(true);
        owner->dataUpdated();
        if (!owner->isDuplicate(false)) announceAccountChange();
    });
}

void NMFacebookNetworkService::reportOtherUser(const QString& name) {
    const QString own =
        account()->userName().isNull() ? QStringLiteral("local facebook account") : account()->userName();
    const QString reason = QStringLiteral("Re-authorization failed because  velaCast's facebook account (%1) and the "
                                          "browser's logged in account (%2), do not match.")
                               .arg(own, name);
    const QString recovery =
        QStringLiteral("In order the resolve the issue please log in with the matching account (%1) in your web "
                       "browser and try again.")
            .arg(own) +
        supportAdvice(" If the problem persists, contact %1.");
    reportToUser(Error({}, 0,
                       {{ErrorDescriptionKey, "Re-authorization failed."},
                        {ErrorFailureReasonKey, reason},
                        {ErrorRecoverySuggestionKey, recovery}}));
}

void NMFacebookNetworkService::checkHasTokenExpired(TokenCheckCompletion completion) {
    const auto owner = facebookAccount();
    const auto login = owner ? owner->facebookLoginAccount() : std::nullopt;
    if (!login) {
        const Error error = internalError(NMAccountsInternalError::noFacebookLogin);
        report("CheckHasTokenExpired failed with " + error.localizedDescription() + '.');
        if (completion) completion(std::nullopt, error);
        return;
    }
    ask(*login, "me", {}, [=, this](const Result<QVariantMap>& answer) {
        const auto hasExpired = judgeToken(answer);
        if (completion) completion(hasExpired, {});
    });
}

// Whether it has expired. Without an answer nobody knows.
std::optional<bool> NMFacebookNetworkService::judgeToken(const Result<QVariantMap>& answer) {
    const auto owner = account();
    if (!answer) {
        report(ReportText::noData + " CheckHasTokenExpired failed with  " + answer.error().localizedDescription() +
               '.');
        postAccountError(int(answer.error().code()));
        return std::nullopt;
    }
    const auto code = wholeNumberOf(answer->value("error").toMap().value("code"));
    if (code && !NMAccountErrorEnumConverter::checkFacebookTokenHasExpiredForErrorCode(*code)) {
        postAccountError(unknownError);
        report(ReportText::noData +
               " CheckHasTokenExpired failed with error code: 599. Facebook gave an uknown error code.");
        return std::nullopt;
    }
    const bool hasExpired = code.has_value();
    if (hasExpired) postAccountError(facebookRequestErrorCode(*code));
    if (owner->isTokenValid == hasExpired) {
        owner->isTokenValid = !hasExpired;
        owner->dataUpdated();
    }
    return hasExpired;
}

void NMFacebookNetworkService::checkPermissions(std::function<void(const QString&, const Error&)> completion) {
    const auto owner = facebookAccount();
    const auto login = owner ? owner->facebookLoginAccount() : std::nullopt;
    const QString id = owner ? owner->identifier() : QString();
    if (!login || id.isNull()) {
        report(ReportText::noData + "Facebook checkPermissions received no response data.");
        return completion({}, {});
    }
    ask(*login, QString::fromLatin1(QUrl::toPercentEncoding(id)) + "/permissions", {},
        [=, this](const Result<QVariantMap>& answer) {
            if (const auto permissions = objectsOf(answer.valueOr({}).value("data")))
                return completion(permissionReport(owner->userName, id, *permissions), {});
            report(ReportText::noData + (answer ? "Facebook Check Permissions received no response data."
                                                : "Facebook Check Permissions failed with error: " +
                                                      answer.error().localizedDescription() + '.'));
            completion({}, answer.error());
        });
}

} // namespace vela
