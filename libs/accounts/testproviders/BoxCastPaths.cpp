#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addBoxCastPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/oauth2/authorize", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth2/token", [&](const auto& request) {
        const auto tokens = server.grant(request);
        return tokens ? Reply::json(tokens->fields()) : LocalProvider::invalidGrant();
    });
    server.on("GET", "/account", [&](const auto& request) {
        if (!server.isAuthorized(request)) return LocalProvider::invalidToken();
        return Reply::json(Map{{"name", server.user().name}, {"feature_flags", QVariantList{"static_rtmp"}}});
    });
}

} // namespace vela::testing
