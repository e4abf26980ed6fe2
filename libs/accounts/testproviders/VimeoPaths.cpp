#include "libs/accounts/testproviders/ProviderPaths.h"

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
    server.on("POST", "/me/videos", [&](const auto& request) {
        if (!server.isAuthorized(request)) return Reply::json(Map{{"error_code", 8002}}, 401);
        return Reply::json(
            Map{{"link", server.url("/videos/1")}, {"upload", Map{{"upload_link", server.url("/uploads/1")}}}});
    });
    server.on("PATCH", "/uploads/*", [](const auto& request) {
        if (request.headers["tus-resumable"] != "1.0.0" || request.headers["upload-offset"] != "0") return Reply{409};
        return Reply{.status = 204, .headers = {"Upload-Offset: " + QByteArray::number(request.body.size())}};
    });
}

} // namespace vela::testing
