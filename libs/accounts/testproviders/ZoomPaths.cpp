#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addZoomPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    const Reply refusal = Reply::json(Map{{"code", 124}, {"message", "Invalid access token."}}, 401);
    server.on("GET", "/oauth/authorize", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth/token", [&](const auto& request) {
        const auto tokens = server.grant(request, true);
        return tokens ? Reply::json(tokens->fields()) : LocalProvider::invalidGrant();
    });
    server.on("GET", "/v2/users/me", [=, &server](const auto& request) {
        const auto [id, name, email] = server.user();
        const Map profile{{"id", id}, {"display_name", name}, {"email", email}};
        return server.isAuthorized(request) ? Reply::json(profile) : refusal;
    });
    server.on("GET", "/v2/users/me/token", [=, &server](const auto& request) {
        const bool isGranted = server.isAuthorized(request) && request.query == "type=zak";
        return isGranted ? Reply::json(Map{{"token", "zak-" + request.token}}) : refusal;
    });
}

} // namespace vela::testing
