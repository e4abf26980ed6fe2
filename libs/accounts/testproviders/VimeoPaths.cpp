#include "testproviders/ProviderPaths.h"

namespace vela::testing {

void addVimeoPaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/oauth/authorize", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/oauth/access_token", [&](const auto& request) {
        const auto tokens = server.grant(request);
        if (!tokens) return LocalProvider::invalidGrant();
        const Map user{{"uri", "/users/" + server.user().id}, {"name", server.user().name}};
        return Reply::json(Map{{"access_token", tokens->access}, {"user", user}});
    });
}

} // namespace vela::testing
