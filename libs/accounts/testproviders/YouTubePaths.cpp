#include "libs/accounts/testproviders/ProviderPaths.h"

namespace vela::testing {

void addYouTubePaths(LocalProvider& server) {
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    server.on("GET", "/o/oauth2/auth", [&](const auto& request) { return server.authorize(request); });
    server.on("POST", "/o/oauth2/token", [&](const auto& request) {
        const auto tokens = server.grant(request);
        if (!tokens) return LocalProvider::invalidGrant();
        Map answer{{"access_token", tokens->access}, {"expires_in", 3599}, {"token_type", "Bearer"}};
        if (request.fields.contains("code")) answer.insert("refresh_token", tokens->refresh);
        return Reply::json(answer);
    });
    server.on("GET", "/youtube/v3/channels", [&](const auto& request) {
        if (!server.isAuthorized(request))
            return Reply::json(Map{{"error", Map{{"code", 401}, {"message", "Invalid Credentials"}}}}, 401);
        const Map thumbnails{{"medium", Map{{"url", server.url("/picture.png")}}}};
        const Map snippet{{"title", server.user().name}, {"thumbnails", thumbnails}};
        const Map statistics{{"subscriberCount", "1200"}, {"videoCount", "34"}};
        const Map channel{
            {"kind", "youtube#channel"}, {"id", server.user().id}, {"snippet", snippet}, {"statistics", statistics}};
        return Reply::json(Map{{"items", QVariantList{channel}}});
    });
}

} // namespace vela::testing
