#include "libs/accounts/web/Printable.h"
#include "libs/social/facebook/GraphRequests.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

namespace NMFacebookSocialSourceAPIClient {

namespace {

const LiveVideoIdError unknownError{"Unknown", "Unknown", "Unknown"};

// None for a status that decides nothing.
std::optional<bool> isLiveStatus(const QString& status) {
    if (status == u"LIVE" || status == u"UNPUBLISHED") return true;
    if (status == u"VOD" || status == u"LIVE_STOPPED") return false;
    return std::nullopt;
}

// Hands the body to `judge`, whatever the answer's status is; without one that is JSON it completes by itself.
void ask(const QString& id, const QueryItems& query, const LiveVideoIdError& notJson,
         const ValidationCompletion& completion, std::function<void(const QVariant& json)> judge) {
    const QUrl url = isGraphID(id) ? graphUrl(id, query) : QUrl();
    if (!url.isValid()) return completion(false, LiveVideoIdError{"url", {}, "Request url creation failed."});
    sendToService({.url = url}, [=](Result<HttpAnswer> answer) {
        if (!answer) return completion(false, LiveVideoIdError{"data", {}, "The response has returend invalid data."});
        const QVariant json = JsonAnswer::of(answer).json;
        if (!json.isValid()) return completion(false, notJson);
        judge(json);
    });
}

void validateVideoId(const QString& id, const QString& accessToken, const ValidationCompletion& completion) {
    ask(id, {{"fields", "live_status"}, {"access_token", accessToken}}, unknownError, completion,
        [=](const QVariant& video) {
            const QString status = textAt(video, {"live_status"});
            const auto isLive = isLiveStatus(status);
            if (!isLive && !status.isNull())
                printSocialNotice("\nvalidateVideoId(id:accessToken:completion:). Unknown live status = " +
                                  printable(status));
            completion(isLive.value_or(false), std::nullopt);
        });
}

} // namespace

Error LiveVideoIdError::asNSError() const {
    QVariantMap userInfo{{"code", code}, {"message", message}};
    if (!subcode.isNull()) userInfo.insert("subcode", subcode);
    return Error("LiveVideoIdError", 0, userInfo);
}

void validateObject(const QString& id, const QString& accessToken, ValidationCompletion completion) {
    const LiveVideoIdError notJson{"json", {}, "JSON serialization failed."};
    ask(id, {{"metadata", "1"}, {"access_token", accessToken}}, notJson, completion, [=](const QVariant& object) {
        const QString status = textAt(object, {"status"});
        if (const auto isLive = isLiveStatus(status)) return completion(*isLive, std::nullopt);
        if (!status.isNull() && status != u"PROCESSING")
            printSocialNotice("\nvalidateObject(id:accessToken:completion:). Unknown status = " + printable(status));
        if (const QVariant refusal = memberAt(object, {"error"}); hasTexts(refusal, {"code", "message"}))
            return completion(false, LiveVideoIdError{textAt(refusal, {"code"}), textAt(refusal, {"error_subcode"}),
                                                      textAt(refusal, {"message"})});
        if (textAt(object, {"metadata", "type"}) == u"video") return validateVideoId(id, accessToken, completion);
        completion(false, unknownError);
    });
}

} // namespace NMFacebookSocialSourceAPIClient

} // namespace vela
