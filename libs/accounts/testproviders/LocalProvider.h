#pragma once

#include "libs/accounts/NMWebServiceProvider.h"
#include "platform/testing/LocalServer.h"

#include <QSet>
#include <QVariantMap>

namespace vela::testing {

// A server on loopback that plays one web service on all its hosts. It keeps the books of OAuth 2 (codes that work
// once, tokens that expire and are renewed) and answers the paths that it is given: those of ProviderPaths.h from the
// start, and whatever a test adds. Any other gets 404. Safe from any thread; handlers run on the server's.
class LocalProvider {
public:
    struct Request {
        QByteArray method, body;
        QString path, query;                  // as sent
        QMap<QByteArray, QByteArray> headers; // names in lower case
        QMap<QString, QString> fields;        // of the query, and of a body that is a form or a JSON object; decoded
        QString token;                        // from "Authorization" or "access_token"
    };
    struct Reply {
        enum Ending { Whole, Dropped, Cut }; // without a byte; in the middle of the body
        int status = 200;
        QByteArray body;
        QList<QByteArray> headers; // "Name: value"
        Ending ending = Whole;
        std::function<void(LocalServer::Client&)> speak; // in place of all that: an answer that takes its time

        static Reply json(const QVariant& value, int status = 200);
    };
    using Handler = std::function<Reply(const Request&)>;
    struct User {
        QString id = "1001", name = "Ann", email = "ann@example.org";
    };
    struct Tokens {
        QString access, refresh;
        QVariantMap fields() const { return {{"access_token", access}, {"refresh_token", refresh}}; }
    };

    explicit LocalProvider(NMWebServiceProvider provider);

    // Every secret that it knows or makes has this in it, and characters that need escaping.
    static inline const QString secretMark = QStringLiteral("s3cr3t");
    const QString clientID = QStringLiteral("4711"), clientSecret = secretMark + "+of/client";
    QString url(const QString& path = {}) const { return server_.url(path); }
    // The provider's entry in "WebServices.json", with a redirect address on a free port.
    QVariantMap settings() const;
    QString redirectURI() const { return redirectURI_; }

    // In a path "*" stands for one part. The latest handler that fits answers.
    void on(const QByteArray& method, const QString& path, Handler handler);
    // The next request for the path gets this instead; several wait in order.
    void answerNext(const QString& path, const Reply& reply);
    // While it is out of order, each request gets 503.
    void setOutOfOrder(bool isOut) { isOutOfOrder_ = isOut; }
    // The requests that came for the path, or all.
    QList<Request> requests(const QString& path = {}) const;
    // The usual refusals of a code or refresh token, and of an access token.
    static Reply invalidGrant() { return Reply::json(QVariantMap{{"error", "invalid_grant"}}, 400); }
    static Reply invalidToken() { return Reply::json(QVariantMap{{"error", "invalid_token"}}, 401); }
    // Answers that no client can use, by name.
    static QList<std::pair<QString, Reply>> brokenReplies();

    // Who is signed in with the browser.
    User user() const;
    void setUser(const User& user);
    // The sign-in page, as a handler: sends the browser to the redirect address with a new code, and the state if one
    // came.
    Reply authorize(const Request& request);
    // The token endpoint: new tokens for a code that was not used yet or for a refresh token, if the client is right,
    // in the fields or as Basic. With `rotates` a refresh token works once.
    std::optional<Tokens> grant(const Request& request, bool rotates = false);
    // Without a sign-in.
    Tokens issueTokens();
    bool isAuthorized(const Request& request) const;
    void expireAccessTokens();
    void revokeRefreshTokens();

private:
    void serve(const LocalServer::Request& request, LocalServer::Client& client);
    Reply replyTo(const Request& request);
    QString newSecret(const char* kind, QSet<QString>& book);

    struct Route {
        QByteArray method;
        QString path;
        Handler handler;
    };
    const NMWebServiceProvider provider_;
    const QString redirectURI_;
    mutable std::recursive_mutex mutex_; // guards all but the server; not held in handlers
    QList<Route> routes_;
    QMap<QString, QList<Reply>> nextReplies_;
    QList<Request> requests_;
    User user_;
    QSet<QString> codes_, accessTokens_, refreshTokens_;
    int serial_ = 0;
    std::atomic<bool> isOutOfOrder_ = false;
    LocalServer server_; // last: ends first
};

} // namespace vela::testing
