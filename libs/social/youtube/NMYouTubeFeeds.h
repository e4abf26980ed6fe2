#pragma once

#include "libs/social/youtube/NMYouTubeFeed.h"
#include "platform/object/Property.h"

// The three things that are polled at YouTube. Each is made with an id and a delegate.

namespace vela {

// The messages of a live chat; each poll brings those that came since the last.
class NMYouTubeLiveChatMessagesFeed : public NMYouTubeFeed {
public:
    using NMYouTubeFeed::NMYouTubeFeed;
    // Each poll asks for the first page again.
    Property<bool> pullsAll{this, "pullsAll", false};
    int units() const override { return YouTubeQuota::chatCost; }
    void goOnAfter(const NMYouTubeFeed& before) override;

private:
    void fetch(const QString& accessToken, NMYouTubeClient::Completion done) override;
    Results results(const QVariantMap& json) override;

    Property<QString> nextPageToken_{this, "nextPageToken"};
};

class NMYouTubeChannelStatisticsFeed : public NMYouTubeFeed {
public:
    using NMYouTubeFeed::NMYouTubeFeed;

private:
    void fetch(const QString& accessToken, NMYouTubeClient::Completion done) override;
    Results results(const QVariantMap& json) override;
};

class NMYouTubeLiveBroadcastStatisticsFeed : public NMYouTubeFeed {
public:
    using NMYouTubeFeed::NMYouTubeFeed;

private:
    void fetch(const QString& accessToken, NMYouTubeClient::Completion done) override;
    Results results(const QVariantMap& json) override;
};

} // namespace vela
