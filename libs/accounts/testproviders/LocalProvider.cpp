#include "libs/accounts/testproviders/LocalProvider.h"

#include "libs/accounts/testproviders/ProviderPaths.h"
#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/OAuth2.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Json.h"
#include "platform/net/HttpServer.h"
#include "platform/testing/Ports.h"

namespace vela::testing {

namespace {

LocalProvider::Request parsed(const LocalServer::Request& raw) {
    const QString target = QString::fromUtf8(raw.target);
    LocalProvider::Request request{raw.method, raw.body, target.section('?', 0, 0), target.section('?', 1),
                                   raw.headers};
    const auto json = readJson(raw.body);
    for (const QByteArray& form : {request.query.toUtf8(), json ? QByteArray() : raw.body})
        for (const auto& [name, value] : HttpServerRequest{.query = form}.parameters())
            request.fields.insert(name, value);
    const QVariantMap object = json.valueOr({}).toMap();
    for (const auto& [name, value] : object.asKeyValueRange()) request.fields.insert(name, value.toString());
    request.token = request.fields.value("access_token", QString(raw.headers.value("authorization")).section(' ', 1));
    return request;
}

bool fits(const QString& pattern, const QString& path) {
    return std::ranges::equal(pattern.split('/'), path.split('/'), [](const QString& wanted, const QString& part) {
        return wanted == u"*" || wanted == part;
    });
}

} // namespace

LocalProvider::Reply LocalProvider::Reply::json(const QVariant& value, int status) {
    return {status, *writeJson(value), {"Content-Type: application/json"}};
}

LocalProvider::LocalProvider(NMWebServiceProvider provider)
    : provider_(provider),
      redirectURI_(QStringLiteral("http://localhost:%1/nmaccounts/%2/oauth/redirect")
                       .arg(reservedPort())
                       .arg(traitsOf(provider).word)),
      server_([this](const auto& request, auto& client) { serve(request, client); }) {
    addPathsOf(provider, *this);
}

QVariantMap LocalProvider::settings() const {
    QVariantMap hosts;
    for (const QString& role : WebServices::roles(provider_)) hosts.insert(role, url());
    return {{"clientID", clientID}, {"clientSecret", clientSecret}, {"redirectURI", redirectURI_}, {"hosts", hosts}};
}

void LocalProvider::on(const QByteArray& method, const QString& path, Handler handler) {
    std::lock_guard lock(mutex_);
    routes_.prepend({method, path, std::move(handler)});
}

void LocalProvider::answerNext(const QString& path, const Reply& reply) {
    std::lock_guard lock(mutex_);
    nextReplies_[path].append(reply);
}

QList<LocalProvider::Request> LocalProvider::requests(const QString& path) const {
    std::lock_guard lock(mutex_);
    QList<Request> found = requests_;
    found.removeIf([&](const Request& request) { return !path.isEmpty() && !fits(path, request.path); });
    return found;
}

QList<std::pair<QString, LocalProvider::Reply>> LocalProvider::brokenReplies() {
    return {
        {"none", {.ending = Reply::Dropped}},
        {"cut",
         {.body = R"({"access_token": ")" + secretMark.toUtf8() + QByteArray(60, 'x') + "\"}", .ending = Reply::Cut}},
        {"empty", {}},
        {"not JSON", {502, "<html>Bad Gateway</html>"}},
        {"a number", {200, "7"}},
        {"a list", {200, "[1]"}},
        {"without values", {200, "{}"}},
        {"values of other kinds", {200, R"({"access_token": 5, "items": [7], "data": 1, "name": [], "error": []})"}},
        {"huge", {200, QByteArray(largestAnswer + 1, ' ')}}};
}

LocalProvider::Reply LocalProvider::replyTo(const Request& request) {
    std::unique_lock lock(mutex_);
    requests_.append(request);
    if (isOutOfOrder_) return {503, "<html>Service Unavailable</html>"};
    if (QList<Reply>& next = nextReplies_[request.path]; !next.isEmpty()) return next.takeFirst();
    const QList<Route> routes = routes_;
    lock.unlock();
    for (const Route& route : routes)
        if (route.method == request.method && fits(route.path, request.path)) return route.handler(request);
    return {404, "Not Found"};
}

void LocalProvider::serve(const LocalServer::Request& request, LocalServer::Client& client) {
    const Reply reply = replyTo(parsed(request));
    if (reply.speak) return reply.speak(client);
    if (reply.ending == Reply::Whole) client.answer(reply.status, reply.body, reply.headers);
    if (reply.ending == Reply::Cut)
        client.write("HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(reply.body.size()) + "\r\n\r\n" +
                     reply.body.left(reply.body.size() / 2));
}

LocalProvider::User LocalProvider::user() const {
    std::lock_guard lock(mutex_);
    return user_;
}

void LocalProvider::setUser(const User& user) {
    std::lock_guard lock(mutex_);
    user_ = user;
}

QString LocalProvider::newSecret(const char* kind, QSet<QString>& book) {
    std::lock_guard lock(mutex_);
    return *book.insert(QStringLiteral("%1-%2/%3+&=").arg(secretMark, kind).arg(++serial_));
}

LocalProvider::Reply LocalProvider::authorize(const Request& request) {
    if (request.fields.value("client_id") != clientID ||
        request.fields.value("redirect_uri", redirectURI_) != redirectURI_)
        return {400, "Unknown client"};
    QueryItems items{{"code", newSecret("code", codes_)}};
    if (request.fields.contains("state")) items.append({"state", request.fields.value("state")});
    return {302, {}, {"Location: " + (redirectURI_ + '?' + joinQuery(items)).toUtf8()}};
}

std::optional<LocalProvider::Tokens> LocalProvider::grant(const Request& request, bool rotates) {
    const auto& fields = request.fields;
    const QString client = fields.contains("client_secret")
                               ? fields.value("client_id") + ':' + fields.value("client_secret")
                               : QString(QByteArray::fromBase64(request.headers.value("authorization").mid(6)));
    if (client != clientID + ':' + clientSecret || fields.value("redirect_uri", redirectURI_) != redirectURI_)
        return std::nullopt;
    std::lock_guard lock(mutex_);
    if (fields.value("grant_type") != u"refresh_token")
        return codes_.remove(fields.value("code")) ? std::optional(issueTokens()) : std::nullopt;
    const QString refresh = fields.value("refresh_token");
    if (!refreshTokens_.contains(refresh)) return std::nullopt;
    if (!rotates) return Tokens{newSecret("access", accessTokens_), refresh};
    refreshTokens_.remove(refresh);
    return issueTokens();
}

LocalProvider::Tokens LocalProvider::issueTokens() {
    return {newSecret("access", accessTokens_), newSecret("refresh", refreshTokens_)};
}

bool LocalProvider::isAuthorized(const Request& request) const {
    std::lock_guard lock(mutex_);
    return accessTokens_.contains(request.token);
}

void LocalProvider::expireAccessTokens() {
    std::lock_guard lock(mutex_);
    accessTokens_.clear();
}

void LocalProvider::revokeRefreshTokens() {
    std::lock_guard lock(mutex_);
    refreshTokens_.clear();
}

} // namespace vela::testing
