#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addInstagramPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/oauth/authorize/", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth/access_token", [&](const auto& request) {
        const auto tokens = server.grant(request);
        if (!tokens) return LocalProvider::invalidGrant();
        return Reply::json(Map{{"access_token", tokens->access}, {"user_id", server.user().id.toLongLong()}});
    });
    server.on("GET", "/*", [&](const auto& request) {
        if (!server.isAuthorized(request) || request.path != '/' + server.user().id)
            return LocalProvider::invalidToken();
        return Reply::json(Map{{"username", server.user().name}});
    });
    server.on("GET", "/*/media", [&](const auto& request) {
        if (!server.isAuthorized(request)) return LocalProvider::invalidToken();
        const QString nextPage = server.url(request.path + '?' + request.query);
        return Reply::json(Map{{"data", QVariantList()}, {"paging", Map{{"next", nextPage}}}});
    });
    const auto trade = [&](const QString& path, const QString& grantType) {
        server.on("GET", path, [&server, grantType](const auto& request) {
            if (!server.isAuthorized(request) || request.fields.value("grant_type") != grantType ||
                request.fields.value("client_secret") != server.clientSecret)
                return LocalProvider::invalidToken();
            return Reply::json(Map{{"access_token", server.issueTokens().access}});
        });
    };
    trade("/access_token", "ig_exchange_token");
    trade("/refresh_access_token", "ig_refresh_token");
}

} // namespace vela::testing
