#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addNembaConnectPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    const auto knowsApplication = [](const auto& request) {
        return request.headers.contains("x-nemba-app-identifier") && request.headers.contains("x-nemba-app-version");
    };
    server.on("GET", "/oauth/authorize/", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth/token", [=, &server](const auto& request) {
        const auto tokens = knowsApplication(request) ? server.grant(request) : std::nullopt;
        return tokens ? Reply::json(Map{{"access_token", tokens->access}}) : LocalProvider::invalidGrant();
    });
    server.on("GET", "/oauth/validateToken/", [=, &server](const auto& request) {
        if (!knowsApplication(request) || !server.isAuthorized(request)) return LocalProvider::invalidToken();
        const auto [id, name, email] = server.user();
        return Reply::json(Map{{"user", Map{{"username", name}, {"email", email}}},
                               {"access_token", Map{{"userId", id}, {"token", request.token}}}});
    });
}

} // namespace vela::testing
