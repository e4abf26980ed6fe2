#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/YouTubeQuota.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"

#include <QTimeZone>
#include <future>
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
         "privacy.view: Sorry. The privacy setting is not available.", "look at"},
        {vimeo, 401, R"({"error": "invalid_client", "error_description": "There is no such client."})",
         "There is no such client.", "WebServices.json"},
        {youtube, 403, R"({"error": {"code": 403, "message": "Request had insufficient authentication scopes.",
            "errors": [{"message": "Insufficient Permission", "domain": "global", "reason": "insufficientPermissions"}],
            "status": "PERMISSION_DENIED", "details": [{"reason": "ACCESS_TOKEN_SCOPE_INSUFFICIENT"}]}})",
         "Request had insufficient authentication scopes.", "Sign in to YouTube again"},
        {youtube, 400,
         R"({"error": {"code": 400, "message": "Title is required", "errors": [{"message": "Title is required",
            "domain": "youtube.liveBroadcast", "reason": "titleRequired"}]}})",
         "Title is required", "look at"},
        {youtube, 403, R"({"error": {"code": 403, "message": "Stream is inactive", "errors": [{"message": "…",
            "domain": "youtube.liveBroadcast", "reason": "errorStreamInactive",
            "extendedHelp": "https://developers.example/liveBroadcasts/transition"}]}})",
         "Stream is inactive", "See https://developers.example/liveBroadcasts/transition"},
        {youtube, 401, R"({"error": {"code": 401, "message": "Unauthorized", "errors": [{"message": "Unauthorized",
            "domain": "youtube.header", "reason": "youtubeSignupRequired", "location": "Authorization"}]}})",
         "Unauthorized", "Create one at YouTube"},
        {youtube, 403, R"({"error": {"code": 403, "message": "The user has sent too many requests.", "errors": [
            {"message": "…", "domain": "youtube.liveBroadcast", "reason": "userRequestsExceedRateLimit"}]}})",
         "The user has sent too many requests.", "in some minutes"},
        {twitch, 400, R"({"error": "Bad Request", "status": 400, "message": "Invalid refresh token"})",
         "Invalid refresh token", "Sign in to Twitch again"},
        {twitch, 400, R"({"status": 400, "message": "Invalid grant"})", "Invalid grant", "Sign in to Twitch again"},
        {twitch, 400, R"({"status": 400, "message": "missing client secret"})", "missing client secret",
         "WebServices.json"},
        {twitch, 403, R"({"status": 403, "message": "invalid client secret"})", "invalid client secret",
         "WebServices.json"},
        {twitch, 401,
         R"({"error": "Unauthorized", "status": 401, "message": "Client ID and OAuth token do not match"})",
         "Client ID and OAuth token do not match", "Sign in to Twitch again"},
        {twitch, 400, R"({"error": "Bad Request", "status": 400, "message": "Title is too long."})",
         "Title is too long.", "look at"},
        {twitch, 500, R"({"error": "Internal Server Error", "status": 500, "message": ""})", "Internal Server Error",
         "in some minutes"},
        {facebook, 400, R"({"error": {"message": "Error validating access token: Session has expired on Sunday.",
            "type": "OAuthException", "code": 190, "error_subcode": 463, "fbtrace_id": "E"}})",
         "Error validating access token: Session has expired on Sunday.", "Sign in to Facebook again"},
        {facebook, 400, R"({"error": {"message": "Invalid parameter", "type": "OAuthException", "code": 100,
            "error_subcode": 1349118, "is_transient": false, "error_user_title": "Disallowed Post Link",
            "error_user_msg": "One or more of the given URLs is not allowed."}})",
         "One or more of the given URLs is not allowed.", "look at"},
        {facebook, 400, R"({"error": {"message": "(#200) Not eligible.", "type": "OAuthException", "code": 200,
            "error_user_msg": "Your account must be at least 60 days old."}})",
         "Your account must be at least 60 days old.", "look at"},
        {facebook, 400, R"({"error": {"message": "Unsupported post request. Object with ID '1' does not exist",
            "type": "GraphMethodException", "code": 100, "error_subcode": 33, "fbtrace_id": "E"}})",
         "Unsupported post request. Object with ID '1' does not exist", "look at"},
        {facebook, 400, R"({"error": {"message": "Error validating client secret.", "type": "OAuthException", "code": 1,
            "fbtrace_id": "E"}})",
         "Error validating client secret.", "WebServices.json"},
        {vimeo, 401, R"({"error": "Something strange occurred. Please contact the app owners.", "link": null,
            "developer_message": "No user credentials were provided.", "error_code": 8003})",
         "Something strange occurred. Please contact the app owners. No user credentials were provided.",
         "Sign in to Vimeo again"},
        {vimeo, 403, R"({"error": "Your access token does not have the \"upload\" scope"})",
         "Your access token does not have the \"upload\" scope", "Sign in to Vimeo again"},
        {vimeo, 404, R"({"error": "Something strange occurred. Please try again.", "link": null,
            "developer_message": "The specified resource doesn't exist.", "error_code": 5000})",
         "Something strange occurred. Please try again. The specified resource doesn't exist.", "look at"},
        {vimeo, 400, R"({"invalid_parameters": [{"field": "password", "error_code": 2233,
            "error": "Please enter a password for this video.", "developer_message": "There is no password."}],
            "error": "You have provided an invalid parameter. Please contact developer of this application.",
            "link": null, "developer_message": "Please check the invalid_parameters list.", "error_code": 2204})",
         "password: Please enter a password for this video. There is no password.", "look at"},
        {vimeo, 400, R"({"error": "invalid_request", "error_description": "Invalid authorization code"})",
         "Invalid authorization code", "WebServices.json"},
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

// What sign-in pages send back in place of a code.
TEST(Refusal, IsReadFromRedirects) {
    const struct {
        NMWebServiceProvider provider;
        const char *query, *text, *advice;
    } cases[] = {
        {youtube, "error=access_denied", "access denied", "Sign in to YouTube again"},
        {twitch, "error=access_denied&error_description=The+user+denied+you+access", "The user denied you access",
         "Sign in to Twitch again"},
        {twitch, "error=redirect_mismatch&error_description=Parameter+redirect_uri+does+not+match+registered+URI",
         "Parameter redirect_uri does not match registered URI", "WebServices.json"},
        {facebook, "error_reason=user_denied&error=access_denied&error_description=Permissions+error#_=_",
         "Permissions error", "Sign in to Facebook again"},
        {facebook, "error_code=1349048&error_message=Can%27t+load+URL%3A+The+domain+isn%27t+included.",
         "Can't load URL: The domain isn't included.", "WebServices.json"},
    };
    for (const auto& [provider, query, text, advice] : cases) {
        SCOPED_TRACE(query);
        const auto refusal = Refusal::inRedirect(QUrl(QStringLiteral("http://localhost/?state=s&") + query));
        ASSERT_TRUE(refusal);
        EXPECT_EQ(refusal->text, text);
        EXPECT_TRUE(refusal->advice(provider).contains(advice)) << refusal->advice(provider).toStdString();
    }
    EXPECT_FALSE(Refusal::inRedirect(QUrl("http://localhost/?state=s&code=c")));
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

TEST(YouTubeQuota, LastsWhereNobodyAnswers) {
    UserDefaults::standard().remove(YouTubeQuota::SpentUnits);
    std::promise<bool> isAnswered;
    sendToService({.url = QUrl("http://127.0.0.1:1/youtube/v3/liveChat/messages")},
                  [&](const Result<HttpAnswer>& answer) { isAnswered.set_value(bool(answer)); });
    EXPECT_FALSE(isAnswered.get_future().get());
    const QVariantMap spent = UserDefaults::standard().value(YouTubeQuota::SpentUnits).toMap();
    ASSERT_EQ(spent.size(), 1);
    EXPECT_EQ(spent.first().toInt(), 0);
    UserDefaults::standard().remove(YouTubeQuota::SpentUnits);
}

} // namespace vela
