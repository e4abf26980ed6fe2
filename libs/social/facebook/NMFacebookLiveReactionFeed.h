#pragma once

#include "libs/accounts/web/OAuth2.h"
#include "libs/social/facebook/FacebookRecords.h"
#include "platform/net/EventStream.h"
#include "platform/object/Object.h"

namespace vela {

class NMFacebookLiveReactionFeedDelegate;

// Follows the comments and reactions of a live video as Facebook pushes them, from the moment that it is made; making
// it does not wait. Without a token, or with an id that is not just one, it stays silent. Safe from any thread.
class NMFacebookLiveReactionFeed : public Object {
public:
    struct Comment {
        QString id, message, authorName;
        QDateTime publishedAt;
        QUrl userImageURL, attachmentURL, attachmentImageURL; // empty when there is none
    };

    NMFacebookLiveReactionFeed(QString objectID, NMFacebookUserAccount account,
                               Weak<NMFacebookLiveReactionFeedDelegate> delegate)
        : objectID(std::move(objectID)), account(std::move(account)), delegate_(std::move(delegate)) {}

    const QString objectID;
    const NMFacebookUserAccount account;

    // Closes both streams for good, as releasing the feed does.
    void stop();

protected:
    void setup() override;

private:
    enum Stream { Comments, Reactions };

    void open(Stream stream, const QString& edge, const QueryItems& more);
    void receiveComment(const QString& data);
    void receiveReactions(const QString& data);
    void deliver(const FacebookReactions& reactions);
    void report(Stream stream, const Error& error, bool willReconnect);

    const Weak<NMFacebookLiveReactionFeedDelegate> delegate_;
    Timer secondStreamTimer_;
    std::mutex mutex_; // guards the rest
    bool isStopped_ = false;
    std::unique_ptr<EventStream> streams_[2];
    Token countRequest_;
};

class NMFacebookLiveReactionFeedDelegate {
public:
    virtual ~NMFacebookLiveReactionFeedDelegate() = default;
    // Called on the `answerQueue`. Counts are not added up: each call stands for itself.
    virtual void facebookLiveReactionFeedReceivedComment(NMFacebookLiveReactionFeed& feed,
                                                         const NMFacebookLiveReactionFeed::Comment& comment) = 0;
    virtual void facebookLiveReactionFeedReceivedReactions(NMFacebookLiveReactionFeed& feed,
                                                           const FacebookReactions& reactions) = 0;
    // On the main queue, for either stream. The server's reply may stand under HttpReceivedDataKey.
    virtual void facebookLiveReactionFeedReceivedError(NMFacebookLiveReactionFeed& feed, const Error& error,
                                                       bool willReconnect) = 0;
};

} // namespace vela
