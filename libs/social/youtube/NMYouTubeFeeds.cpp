#include "libs/social/youtube/NMYouTubeFeeds.h"

#include "libs/social/SocialReading.h"

namespace vela {

void NMYouTubeLiveChatMessagesFeed::goOnAfter(const NMYouTubeFeed& before) {
    const auto* chat = dynamic_cast<const NMYouTubeLiveChatMessagesFeed*>(&before);
    if (chat && chat->resourceID == resourceID) nextPageToken_ = chat->nextPageToken_();
}

void NMYouTubeLiveChatMessagesFeed::fetch(const QString& accessToken, NMYouTubeClient::Completion done) {
    NMYouTubeClient::shared().fetchLiveChatMessages(accessToken, {}, resourceID,
                                                    pullsAll ? QString() : nextPageToken_(), std::move(done));
}

auto NMYouTubeLiveChatMessagesFeed::results(const QVariantMap& json) -> Results {
    nextPageToken_ = textAt(json, {"nextPageToken"});
    return recordsIn<NMYouTubeLiveChatMessage>(json);
}

void NMYouTubeChannelStatisticsFeed::fetch(const QString& accessToken, NMYouTubeClient::Completion done) {
    NMYouTubeClient::shared().fetchChannelStatistics(accessToken, {}, resourceID, std::move(done));
}

auto NMYouTubeChannelStatisticsFeed::results(const QVariantMap& json) -> Results {
    return recordsIn<NMYouTubeChannelStatistics>(json);
}

void NMYouTubeLiveBroadcastStatisticsFeed::fetch(const QString& accessToken, NMYouTubeClient::Completion done) {
    NMYouTubeClient::shared().fetchLiveBroadcastsStatistics(accessToken, {}, resourceID, std::move(done));
}

auto NMYouTubeLiveBroadcastStatisticsFeed::results(const QVariantMap& json) -> Results {
    return recordsIn<NMYouTubeLiveBroadcastStatistics>(json);
}

} // namespace vela
