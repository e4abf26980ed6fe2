#pragma once

#include "libs/accounts/AccountErrors.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/web/Answers.h"
#include "platform/object/ClassRegistry.h"

#include <source_location>

namespace vela {

// An account's client of its web service: signs in, checks and renews the token, loads the user's data. May be called
// on any thread; answers are handled on the `answerQueue`, where the account is changed and errors are posted. Every
// completion is called exactly once. The account owns its service, and a request on its way holds both.
//
// A service derives from this, sends with `send`, and adds itself in its own file:
//
//     static const bool registered = addNetworkService<NMYoutubeNetworkService>(NMWebServiceProvider::youtube);
class NMNetworkService : public Object {
public:
    // No verdict when the check itself failed.
    using TokenCheckCompletion = std::function<void(std::optional<bool> hasExpired, const Error& error)>;
    using RenewalCompletion = std::function<void(bool isRenewed)>;
    using Registry = ClassRegistry<NMNetworkService, Ref<NMAccount>>; // by the number of the provider

    // The one that is registered for the account's service, else this base, which sends nothing.
    static Ref<NMNetworkService> makeFor(const Ref<NMAccount>& account);
    explicit NMNetworkService(const Ref<NMAccount>& account = nullptr);

    Ref<NMAccount> account() const { return account_.lock(); }
    NMWebServiceProvider provider() const { return provider_; }

    // The page on which the user signs in, with the state of the pending sign-in. Not valid when there is none.
    virtual QUrl loginUrl() { return {}; }
    // Takes the code of the redirect. In the login flow the account is new, and is added when all has gone well.
    virtual void requestAccountAccessTokenWith(const QString& /*code*/, bool /*inLoginFlow*/) {}
    virtual void requestAccountUserData(bool /*inLoginFlow*/) {}
    // The completion may be empty.
    virtual void checkHasTokenExpired(TokenCheckCompletion completion);
    // The upkeep after a restart and every hour: check, renew, reload.
    virtual void refreshAccountData() {}
    // One renewal at a time: who asks while one is on its way shares its result. The completion may be empty.
    void requestAccountAccessTokenRenewal(RenewalCompletion completion);

    // `credential` is encoded already.
    static HttpRequest basicAuthorizedRequest(const QUrl& url, const QByteArray& body, const QByteArray& credential,
                                              const QByteArray& method = "GET");
    static HttpRequest bearerAuthorizedRequest(const QUrl& url, const QString& token, const QByteArray& body = {},
                                               const QByteArray& method = "GET");
    // None when the parameters are no JSON.
    static std::optional<HttpRequest> jsonRequest(const QUrl& url, const QVariantMap& parameters,
                                                  const QByteArray& method = "GET");
    // A POST with the "content-type" of a form.
    static HttpRequest formRequest(const QUrl& url, const QByteArray& body);

    // The last errors that `reportToUser` and `report` were given.
    Property<Error> userConsumableErrorReport{this, "userConsumableErrorReport"};
    Property<Error> developerConsumableErrorReport{this, "developerConsumableErrorReport"};

    // Tell the user, by NMAccountErrorNotification with this service as sender.
    void handleError(const QVariantMap& userInfo);
    void handleError(const QString& title, const QString& message);
    void handleErrorViaSupport(NMAccountsInternalError error);
    // To the log as well.
    void reportRefusal(const Refusal& refusal, std::source_location where = std::source_location::current());
    // Posts {the account's UUID: code} without a sender.
    void postAccountError(int code);

protected:
    // What `send` looks for before it hands an answer on.
    struct Expected {
        enum Shape {
            Object, // all four failures are reported
            Json,   // a list will do
            Status  // nothing is reported; the handler judges
        };
        QString operation; // its name in the log: "requestAccessTokenWith"
        Shape shape = Object;
        bool logsParserError = false;
    };
    using AnswerHandler = std::function<void(const JsonAnswer& answer)>;

    // Sends the request, reports a failure in this service's way, then calls the handler: once, also after a failure,
    // on the `answerQueue`. Service and account live until it has returned.
    void send(HttpRequest request, const Expected& expected, AnswerHandler handler);
    // What `send` does about a failure, for a handler that asked for `Status` and finds that it is one.
    void reportFailure(JsonAnswer& answer, const Expected& expected);
    // Renews the token and calls `done` once. The base answers false.
    virtual void renewAccessToken(RenewalCompletion done) { done(false); }
    // Sends the request and judges by the status alone: 200 is good, 401 expired; the numbers are those of the errors.
    void checkTokenByStatus(const HttpRequest& request, int expiredError, int unknownError,
                            TokenCheckCompletion completion);

    // As the class of accounts that this service is registered for.
    template <typename Account> Ref<Account> accountAs() const { return std::static_pointer_cast<Account>(account()); }
    // The application's registration; none without an account. The second: only with ID and secret.
    std::optional<NMWebServiceClientCredentials> credentials() const;
    std::optional<NMWebServiceClientCredentials> completeCredentials() const;
    // "ID:secret" in Base64.
    std::optional<QByteArray> basicAuthorizationValue() const;
    // On this service's host of that role; see WebServices::url.
    QUrl endpoint(const QString& role, const QString& rest) const;
    QString scope(const QString& usual) const;
    // The usual sign-in page; see `authorizationQueryItems`. Not valid without a client ID.
    QUrl authorizationUrl(const QString& role, const QString& path, const std::optional<QString>& scope) const;
    // A GET with the account's access token. None without token or host, which is logged.
    std::optional<HttpRequest> requestWithToken(const QString& role, const QString& rest,
                                                std::source_location where = std::source_location::current());
    // The service's name in the log; "nil" without an account.
    QString providerText() const;
    // "for requestAccessTokenWith method and service Twitch."
    QString methodText(const QString& operation) const;

    // Stores "access_token" and "refresh_token" in the account, both or neither.
    bool takeTokens(const JsonAnswer& answer);
    // What the answer to a renewal refuses. That of a token which another registration has got reads as if ours might
    // renew nothing at all.
    static std::optional<Refusal> refusalOfRenewal(const JsonAnswer& answer);
    // After a renewal that failed. Forgets the refresh token that was sent if the service has refused it: then only
    // signing in again helps. An outage says nothing about a token.
    void forgetRefusedToken(const QString& sent, const JsonAnswer& answer);
    // Gives all that a sign-in has brought to the user's managed account, which is mostly this one. False when there is
    // none.
    bool mergeIntoDuplicate();
    // Posts the service's own notification.
    void announceAccountChange() const;
    // The user's data has arrived: adds a new account, or saves the stored one; then the service's notification.
    void finishUserData(bool inLoginFlow);
    // Posts the code for the account and marks its token as not valid.
    void reportTokenExpired(int code);
    // The same after a renewal that failed, unless there was no answer to it.
    void reportFailedRenewal(int code);

    // To the log after the service's name: "Twitch account " and the event, or with the account's description between.
    void logEvent(const QString& event) const;
    void logEventOfAccount(const QString& event) const;
    // Log that the request for `what` has failed: with what the service said of it, or for no known reason.
    void logKnownFailure(const QString& what, const JsonAnswer& answer) const;
    void logUnknownFailure(const QString& what) const;

    // For the user: posts NMAccountErrorNotification with the user info of the error and no sender.
    void reportToUser(const Error& error);
    // For the log alone.
    void report(const Error& error, std::source_location where = std::source_location::current());
    void report(const QString& text, std::source_location where = std::source_location::current());
    // "The account request data preparation failed. for YouTube"
    void reportPreparationFailure(std::source_location where = std::source_location::current());
    // Logs the text, and asks the user to contact support.
    void reportUnprepared(const QString& text, std::source_location where = std::source_location::current());
    // "… has not been provided by the service provider (no error). for YouTube"
    void reportDataNotProvided(std::source_location where = std::source_location::current());
    // "… has some values missing …" and the operation, in this service's wording.
    void reportMissingValues(const QString& operation, std::source_location where = std::source_location::current());
    // After a code exchange that brought no token: tells the user so, unless `send` has told of the answer already.
    void reportSignInWithoutToken(const JsonAnswer& answer);
    // Tells that user data could not be used; only in the login flow, where no account comes without them.
    void reportUnusableUserData(const JsonAnswer& answer, bool inLoginFlow);
    // In the service's words or, when it gave no reason, as that error.
    void tellWhy(const std::optional<Refusal>& refusal, NMAccountsInternalError otherwise);

private:
    const Weak<NMAccount> account_;
    const NMWebServiceProvider provider_;
    std::mutex renewalMutex_;
    QList<RenewalCompletion> awaitingRenewal_; // not empty while one is on its way
};

template <typename T> bool addNetworkService(NMWebServiceProvider provider) {
    return NMNetworkService::Registry::shared().add<T>(QString::number(int(provider)));
}

// Texts of the log that services join with words of their own.
namespace ReportText {
inline const QString preparationFailed = QStringLiteral("The account request data preparation failed.");
inline const QString noData = QStringLiteral("The account request data is nil.");
inline const QString notJson = QStringLiteral("The account request JSON Parsing failed.");
inline const QString missingValues = QStringLiteral(
    "The account request JSON response has some values missing or is the dictionary is not correctly accessed.");
inline const QString notProvided =
    QStringLiteral("The account request data has not been provided by the service provider (no error).");
inline const QString noCredentials = QStringLiteral("The account credentials are missing.");
inline const QString noClientID = QStringLiteral("The account clientID is missing.");
inline const QString noAccessToken =
    QStringLiteral("The account creation failed because the account provider didn't provide a required access token.");
} // namespace ReportText

} // namespace vela
