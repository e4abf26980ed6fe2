#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addFacebookPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    const auto refusal = [](int code) {
        return Reply::json(Map{{"error", Map{{"code", code}, {"type", "OAuthException"}, {"message", "Refused"}}}},
                           400);
    };
    server.on("GET", "/v3.2/dialog/oauth", [&](const auto& request) { return server.authorize(request); });
    server.on("GET", "/v8.0/oauth/access_token", [&, refusal](const auto& request) {
        const auto tokens = server.grant(request);
        return tokens ? Reply::json(Map{{"access_token", tokens->access}}) : refusal(100);
    });
    server.on("GET", "/v8.0/me", [&, refusal](const auto& request) {
        if (!server.isAuthorized(request)) return refusal(190);
        return Reply::json(Map{{"id", server.user().id}, {"name", server.user().name}});
    });
    server.on("GET", "/v8.0/*/permissions", [&, refusal](const auto& request) {
        if (!server.isAuthorized(request)) return refusal(190);
        return Reply::json(Map{{"data", QVariantList{Map{{"permission", "publish_video"}, {"status", "granted"}}}}});
    });
}

} // namespace vela::testing
