#pragma once

#include "libs/social/facebook/FacebookRecords.h"
#include "libs/social/facebook/NMFacebookPollingFeed.h"

// The three things that are polled at Facebook, each with its delegate.

namespace vela {

class NMFacebookPostReactionsFeed;
class NMFacebookPollsFeed;
class NMFacebookPageLikesFeed;

class NMFacebookPostReactionsFeedDelegate {
public:
    virtual ~NMFacebookPostReactionsFeedDelegate() = default;
    virtual void facebookPostReactionsFeed(NMFacebookPostReactionsFeed& feed, const FacebookReactions& reactions) = 0;
};

class NMFacebookPollsFeedDelegate {
public:
    virtual ~NMFacebookPollsFeedDelegate() = default;
    virtual void facebookPollsFeed(NMFacebookPollsFeed& feed, const QVariantMap& polls) = 0;
};

class NMFacebookPageLikesFeedDelegate {
public:
    virtual ~NMFacebookPageLikesFeedDelegate() = default;
    virtual void facebookPageLikesFeed(NMFacebookPageLikesFeed& feed, qint64 likes) = 0;
};

class NMFacebookPostReactionsFeed : public NMFacebookPollingFeed {
public:
    using Delegate = NMFacebookPostReactionsFeedDelegate;
    NMFacebookPostReactionsFeed(QString postID, NMFacebookUserAccount account, Weak<Delegate> delegate)
        : NMFacebookPollingFeed(std::move(account)), postID(std::move(postID)), delegate(std::move(delegate)) {}

    const QString postID;
    const Weak<Delegate> delegate;

private:
    Token subscribe() override;
};

class NMFacebookPollsFeed : public NMFacebookPollingFeed {
public:
    using Delegate = NMFacebookPollsFeedDelegate;
    NMFacebookPollsFeed(QString liveVideoId, NMFacebookUserAccount account, Weak<Delegate> delegate)
        : NMFacebookPollingFeed(std::move(account)),
          liveVideoId(std::move(liveVideoId)),
          delegate(std::move(delegate)) {}

    const QString liveVideoId;
    const Weak<Delegate> delegate;

private:
    Token subscribe() override;
};

class NMFacebookPageLikesFeed : public NMFacebookPollingFeed {
public:
    using Delegate = NMFacebookPageLikesFeedDelegate;
    NMFacebookPageLikesFeed(QString pageID, NMFacebookUserAccount account, Weak<Delegate> delegate)
        : NMFacebookPollingFeed(std::move(account)), pageID(std::move(pageID)), delegate(std::move(delegate)) {}

    const QString pageID;
    const Weak<Delegate> delegate;

private:
    Token subscribe() override;
};

} // namespace vela
