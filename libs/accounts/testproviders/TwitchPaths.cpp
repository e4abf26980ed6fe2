#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addTwitchPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    const auto isAuthorized = [&](const auto& request) {
        return server.isAuthorized(request) && request.headers.value("client-id") == server.clientID;
    };
    const Reply refusal = Reply::json(Map{{"error", "Unauthorized"}, {"status", 401}, {"message", "Invalid"}}, 401);
    server.on("GET", "/oauth2/authorize", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth2/token", [&](const auto& request) {
        const auto tokens = server.grant(request, true);
        return tokens ? Reply::json(tokens->fields()) : Reply::json(Map{{"status", 400}, {"message", "Invalid"}}, 400);
    });
    server.on("GET", "/oauth2/validate", [=, &server](const auto& request) {
        return isAuthorized(request) ? Reply::json(Map{{"user_id", server.user().id}}) : refusal;
    });
    server.on("GET", "/helix/users", [=, &server](const auto& request) {
        const auto [id, name, email] = server.user();
        const Map user{{"id", id}, {"login", name.toLower()}, {"display_name", name}, {"email", email}};
        return isAuthorized(request) ? Reply::json(Map{{"data", QVariantList{user}}}) : refusal;
    });
}

} // namespace vela::testing
