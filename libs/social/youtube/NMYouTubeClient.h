#pragma once

#include "libs/social/NMSocialClient.h"

namespace vela {

// Reads from the YouTube Data API. `quotaUser` and `pageToken` may be null. A refusal of the API is an error for which
// `errorResponseOf` has the body. Completions run where the base's do, unless it says otherwise.
class NMYouTubeClient : public NMSocialClient {
public:
    using Completion = SocialCompletion<QVariantMap>;
    using NMSocialClient::NMSocialClient;

    // Follows the table of hosts.
    static NMYouTubeClient shared();

    // {channel id: {"title": …}}. When a later page fails, what there is comes together with the error.
    void fetchChannels(const QString& accessToken, const QString& quotaUser, Completion done) const;
    // {broadcast id: {"liveChatId": …}}; likewise.
    void fetchLiveChatIDs(const QString& accessToken, const QString& quotaUser, const QStringList& liveBroadcastIDs,
                          Completion done) const;

    // Of the active and the upcoming broadcasts: {broadcast id: {"title": …}}, on the main queue.
    void fetchLiveBroadcastsBasics(const QString& accessToken, const QString& quotaUser, Completion done) const;
    // {"items": [whole resources, the active ones first]}, on the main queue.
    void fetchLiveBroadcastsAdvanced(const QString& accessToken, const QString& quotaUser, Completion done) const;
    // {live chat id: {"title": the broadcast's}}
    void fetchLiveChats(const QString& accessToken, const QString& quotaUser, Completion done) const;

    // Fetches a single page, as it came.
    void fetchLiveChatMessages(const QString& accessToken, const QString& quotaUser, const QString& liveChatID,
                               const QString& pageToken, Completion done) const;
    void fetchLiveBroadcastsStatistics(const QString& accessToken, const QString& quotaUser, const QString& broadcastID,
                                       Completion done) const;
    void fetchVideoStatistics(const QString& accessToken, const QString& quotaUser, const QString& videoID,
                              Completion done) const; // nobody calls it yet
    void fetchChannelStatistics(const QString& accessToken, const QString& quotaUser, const QString& channelID,
                                Completion done) const;
    // `path` has a query already.
    void fetchPage(const QString& accessToken, const QString& quotaUser, const QString& path, const QString& pageToken,
                   Completion done) const;
};

} // namespace vela
