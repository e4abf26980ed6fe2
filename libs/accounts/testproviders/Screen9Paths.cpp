#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addScreen9Paths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/oauth2/authorize", [&](const auto& request) { return server.authorize(request); });
    server.on("GET", "/oauth2/token", [&](const auto& request) {
        const auto tokens = server.grant(request, true);
        return tokens ? Reply::json(tokens->fields()) : LocalProvider::invalidGrant();
    });
    server.on("GET", "/access", [&](const auto& request) {
        if (!server.isAuthorized(request)) return Reply::json(Map{{"error", "AuthExpired"}}, 401);
        const auto [id, name, email] = server.user();
        const Map user{{"id", id}, {"name", name}, {"email", email}};
        return Reply::json(QVariantList{Map{{"account", Map{{"id", 11}, {"name", "Newsroom"}}}, {"user", user}},
                                        Map{{"account", Map{{"id", 12}, {"name", "Sports"}}}, {"user", user}}});
    });
}

} // namespace vela::testing
