#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addPeriscopePaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/oauth", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/v1/oauth/token", [&](const auto& request) {
        const auto tokens = request.body.startsWith('{') ? server.grant(request) : std::nullopt;
        if (!tokens) return LocalProvider::invalidGrant();
        const auto [id, name, email] = server.user();
        Map answer = tokens->fields();
        answer.insert("user", Map{{"username", name},
                                  {"display_name", name + " Live"},
                                  {"twitter_id", id},
                                  {"twitter_username", name.toLower()}});
        return Reply::json(answer);
    });
    server.on("GET", "/v1/me", [&](const auto& request) {
        if (!server.isAuthorized(request)) return LocalProvider::invalidToken();
        return Reply::json(Map{{"username", server.user().name}});
    });
    server.on("GET", "/v1/me/broadcasts", [&](const auto& request) {
        if (!server.isAuthorized(request)) return LocalProvider::invalidToken();
        return Reply::json(Map{{"broadcasts", QVariantList()}});
    });
}

} // namespace vela::testing
