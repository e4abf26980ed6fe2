#pragma once

#include "libs/accounts/web/YouTubeQuota.h"
#include "libs/social/youtube/NMYouTubeClient.h"
#include "libs/social/youtube/NMYouTubeRecords.h"
#include "platform/object/Object.h"

namespace vela {

class NMYouTubeFeed;

// The token is asked for on the main thread; the other calls come there or on the `answerQueue`.
class NMYouTubeFeedDelegate {
public:
    virtual ~NMYouTubeFeedDelegate() = default;
    // All results are of the feed's kind.
    virtual void youTubeFeedDidRespond(NMYouTubeFeed& feed, const QList<NMYouTubeFeedResult>& results) = 0;
    // The feed polls no more. The error is empty when the token could not be renewed.
    virtual void youTubeFeedDidFail(NMYouTubeFeed& feed, const Error& error) = 0;
    // The shortest pause between two polls.
    virtual Seconds youTubeFeedRefreshInterval(NMYouTubeFeed& feed) = 0;
    // Before each request. With a null one the feed falls silent for good.
    virtual QString youTubeFeedRequestsAccessToken(NMYouTubeFeed& feed) = 0;
    // After a 401. Call the completion once, on any thread: with the new token, or a null one.
    virtual void youTubeFeedRequestsAccessTokenRefresh(NMYouTubeFeed& feed,
                                                       std::function<void(const QString& token)> completion) = 0;
};

// Polls one resource at YouTube, one request at a time, and never more often than the server wishes and the day's quota
// allows. The first poll is in the main thread's next turn: make the feed there, so that its owner knows it by then.
// Ends when it is released.
class NMYouTubeFeed : public Object {
public:
    NMYouTubeFeed(QString resourceID, Weak<NMYouTubeFeedDelegate> delegate)
        : resourceID(std::move(resourceID)), delegate_(std::move(delegate)) {}

    const QString resourceID;
    Ref<NMYouTubeFeedDelegate> delegate() const;
    // What each poll costs of the day's quota.
    virtual int units() const { return YouTubeQuota::readCost; }
    // Makes it begin after the last answer of the one whose place it takes. Call it in the turn in which it was made.
    virtual void goOnAfter(const NMYouTubeFeed&) {}
    // No request and no call of the delegate begins after this. From any thread.
    void invalidate();

protected:
    using Results = std::optional<QList<NMYouTubeFeedResult>>; // none when there is nothing to deliver

    void setup() override;
    virtual void fetch(const QString& accessToken, NMYouTubeClient::Completion done) = 0;
    virtual Results results(const QVariantMap& json) = 0;

    template <typename Record> static Results recordsIn(const QVariantMap& json) {
        return recordsIn(
            json, [](const QVariantMap& item) -> std::optional<NMYouTubeFeedResult> { return Record::parse(item); });
    }

private:
    static Results recordsIn(const QVariantMap& json, std::optional<NMYouTubeFeedResult> (*parse)(const QVariantMap&));
    void scheduleNextPoll(Seconds delay);
    void timerFiredHandler();
    void receive(const std::optional<QVariantMap>& json, const Error& error);
    void resumeAfterRenewal(const QString& token);

    mutable std::mutex mutex_; // guards the next two
    Weak<NMYouTubeFeedDelegate> delegate_;
    Timer timer_;
};

} // namespace vela
