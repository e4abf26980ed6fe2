#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/YouTubeQuota.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"

#include <QTimeZone>
#include <gtest/gtest.h>

namespace vela {

using enum NMWebServiceProvider;

// Bodies as the services document them.
TEST(Refusal, IsToldInTheServicesWords) {
    const struct {
        NMWebServiceProvider provider;
        int status;
        const char *body, *text, *advice;
    } cases[] = {
        {youtube, 403, R"({"error": {"code": 403, "message": "The request cannot be completed because you have exceeded
            your <a href=\"/youtube/v3/getting-started#quota\">quota</a>.", "errors": [{"domain": "youtube.quota",
            "reason": "quotaExceeded", "message": "…"}]}})",
         "The request cannot be completed because you have exceeded your quota.", "midnight Pacific Time"},
        {youtube, 403,
         R"({"error": {"code": 403, "message": "YouTube Data API v3 has not been used in project 42 before or
            it is disabled. Enable it by visiting https://console.example/api?project=42 then retry.",
            "errors": [{"domain": "usageLimits", "reason": "accessNotConfigured"}], "status": "PERMISSION_DENIED"}})",
         "YouTube Data API v3 has not been used in project 42 before or it is disabled. Enable it by visiting "
         "https://console.example/api?project=42 then retry.",
         "Switch it on"},
        {youtube, 403, R"({"error": {"code": 403, "message": "The user is not enabled for live streaming.",
            "errors": [{"domain": "youtube.liveBroadcast", "reason": "liveStreamingNotEnabled"}]}})",
         "The user is not enabled for live streaming.", "look at your account"},
        {youtube, 403, R"({"error": {"code": 403, "message": "The user is blocked from live streaming.",
            "errors": [{"message": "…", "domain": "youtube.liveBroadcast", "reason": "livePermissionBlocked",
            "extendedHelp": "https://support.example/youtube/answer/2853834"}]}})",
         "The user is blocked from live streaming.", "See https://support.example/youtube/answer/2853834"},
        {youtube, 400, R"({"error": "invalid_grant", "error_description": "Token has been expired or revoked."})",
         "Token has been expired or revoked.", "Sign in to YouTube again"},
        {youtube, 401, R"({"error": "invalid_client", "error_description": "The OAuth client was not found."})",
         "The OAuth client was not found.", "WebServices.json"},
        {twitch, 401,
         R"({"error": "Unauthorized", "status": 401, "message": "Missing scope: channel:read:stream_key"})",
         "Missing scope: channel:read:stream_key", "Sign in to Twitch again"},
        {twitch, 400, R"({"status": 400, "message": "Invalid refresh token"})", "Invalid refresh token", "look at"},
        {facebook, 400, R"({"error": {"message": "Error validating access token", "type": "OAuthException", "code": 190,
            "error_subcode": 460, "error_user_title": "Password changed", "error_user_msg": "You changed your password.",
            "fbtrace_id": "E"}})",
         "You changed your password.", "Sign in to Facebook again"},
        {facebook, 400, R"({"error": {"message": "(#4) Application request limit reached", "type": "OAuthException",
            "is_transient": true, "code": 4, "fbtrace_id": "E"}})",
         "(#4) Application request limit reached", "in some minutes"},
        {facebook, 403, R"({"error": {"message": "(#200) Requires publish_video permission", "type": "OAuthException",
            "code": 200}})",
         "(#200) Requires publish_video permission", "allow all that velaCast asks for"},
        {vimeo, 400,
         R"({"error": "Something strange occurred. Please get in touch with the app's creator.", "link": null,
            "developer_message": "The parameters are wrong.", "error_code": 2204,
            "invalid_parameters": [{"field": "privacy.view", "error_code": 2410, "error": "Sorry.",
            "developer_message": "The privacy setting is not available."}]})",
         "Something strange occurred. Please get in touch with the app's creator. The parameters are wrong. The "
         "privacy "
         "setting is not available.",
         "look at"},
        {vimeo, 401, R"({"error": "invalid_client", "error_description": "There is no such client."})",
         "There is no such client.", "WebServices.json"},
        {zoom, 400, R"({"reason": "Invalid authorization code", "error": "invalid_request"})",
         "Invalid authorization code", "WebServices.json"},
        {twitter, 403, R"({"errors": [{"code": 326, "message": "This account is temporarily locked."}]})",
         "This account is temporarily locked.", "look at"},
        {boxCast, 503, "", "503 Service Unavailable", "Try again"},
    };
    for (const auto& [provider, status, body, text, advice] : cases) {
        SCOPED_TRACE(text);
        const auto refusal = Refusal::in(readJson(QByteArray(body).replace("\n", " ")).valueOr({}), status);
        ASSERT_TRUE(refusal);
        EXPECT_EQ(refusal->text, text);
        EXPECT_TRUE(refusal->advice(provider).contains(advice)) << refusal->advice(provider).toStdString();
    }
    EXPECT_FALSE(Refusal::in(QVariantMap{{"message", "A post's text"}}, 200));
}

// Two followers of a chat, one of the statistics, and what else is asked: from the hour at which the day begins at
// YouTube.
TEST(YouTubeQuota, LastsForTwelveHours) {
    UserDefaults::standard().remove(YouTubeQuota::DailyUnits);
    const QDateTime start = QDate(2026, 7, 1).startOfDay(QTimeZone("America/Los_Angeles"));
    double due[] = {0, 3, 5};
    const int costs[] = {YouTubeQuota::chatCost, YouTubeQuota::chatCost, YouTubeQuota::readCost};
    int total = 0, polls = 0;
    const auto spend = [&](int units, const QDateTime& now) {
        YouTubeQuota::spend(units, now);
        total += units;
    };
    for (int second = 0; second < 12 * 3600; ++second) {
        const QDateTime now = start.addSecs(second);
        if (second == 0) spend(4 * YouTubeQuota::writeCost, now);       // stream, binding, texts
        if (second % 3600 == 0) spend(6 * YouTubeQuota::readCost, now); // accounts and broadcasts
        for (int i = 0; i < 3; ++i) {
            if (second < due[i]) continue;
            spend(costs[i], now);
            polls += i == 0;
            const double pause = YouTubeQuota::pauseFor(costs[i], now).count();
            EXPECT_TRUE(second > 1800 || pause < 15) << pause;
            due[i] = second + std::max(5.0, pause);
        }
    }
    EXPECT_LE(total, 9500);
    EXPECT_GT(polls, 500);
    const QDateTime evening = start.addSecs(12 * 3600);
    EXPECT_FALSE(YouTubeQuota::isUsedUp(evening));
    YouTubeQuota::setUsedUp(evening);
    EXPECT_TRUE(YouTubeQuota::isUsedUp(evening));
    EXPECT_EQ(YouTubeQuota::pauseFor(1, evening), std::chrono::hours(12));
    EXPECT_FALSE(YouTubeQuota::isUsedUp(start.addDays(1)));
    UserDefaults::standard().remove(YouTubeQuota::SpentUnits);
}

} // namespace vela
