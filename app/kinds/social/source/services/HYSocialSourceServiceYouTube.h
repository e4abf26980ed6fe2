#pragma once

#include "app/kinds/social/source/services/HYSocialSourceService.h"
#include "libs/social/youtube/NMYouTubeFeed.h"

namespace vela {

class NMYoutubeAccount;

// Follows a live chat, or the statistics of a broadcast or a channel. Some time after a failure it begins anew.
class HYSocialSourceServiceYouTube : public HYSocialSourceService, private NMYouTubeFeedDelegate {
public:
    // The numbers of both are stored, and those that belong together are the same.
    enum class ContentType { liveChat, liveBroadcastStatistics, channelStatistics };
    struct Resource {
        enum Kind { liveChat, liveBroadcast, channel } kind = liveChat;
        QString identifier, title;
        bool operator==(const Resource& other) const { return identifier == other.identifier && title == other.title; }
    };
    struct Configuration : HYSocialSourceServiceConfiguration {
        Configuration(ContentType type, Resource resource) : type(type), resource(std::move(resource)) {}
        ContentType type;
        Resource resource;
    };
    enum class ServiceTargetStatus {
        waiting,
        undetermined,
        valid,
        notFound,
        noComments,
        statisticsEncodingError,
        wrongFeed,
        noPermission
    };
    using Targets = std::optional<QList<Resource>>; // none when they could not be listed
    static QString titleOf(ContentType type);

    explicit HYSocialSourceServiceYouTube(const Ref<NMYoutubeAccount>& account);
    ~HYSocialSourceServiceYouTube() override;

    Property<ServiceTargetStatus> targetStatus{this, "targetStatus", ServiceTargetStatus::undetermined};
    QString statusText() const;
    QIcon statusImage() const;

    // What the account can follow. Completes once, on any thread.
    void targets(ContentType type, std::function<void(const Targets&)> completion) {
        listTargets(type, true, std::move(completion));
    }

    Ref<const Configuration> ownConfiguration() const;
    QString summary() const override;
    void start(const SocialConfiguration& wanted) override;
    void restore(const QVariantMap& dictionary) override;
    QVariantMap dictionaryRepresentation() const override;

private:
    void restart() override;
    // After that pause, and once the account is signed in: a token that was refused stays so.
    void restartLater(NMYouTubeFeed& failed, Seconds pause);
    Ref<NMYouTubeFeed> makeFeed(const Configuration& wanted);
    bool isCurrent(const NMYouTubeFeed& feed) const { return feed_().get() == &feed; }
    void takeMessages(const QList<NMYouTubeFeedResult>& messages);
    void listTargets(ContentType type, bool mayRenew, std::function<void(const Targets&)> completion);
    QString accessTokenFor(const QString& operation) const;

    void youTubeFeedDidRespond(NMYouTubeFeed& feed, const QList<NMYouTubeFeedResult>& results) override;
    void youTubeFeedDidFail(NMYouTubeFeed& feed, const Error& error) override;
    Seconds youTubeFeedRefreshInterval(NMYouTubeFeed& feed) override;
    QString youTubeFeedRequestsAccessToken(NMYouTubeFeed& feed) override;
    void youTubeFeedRequestsAccessTokenRefresh(NMYouTubeFeed& feed,
                                               std::function<void(const QString& token)> completion) override;

    QList<Ref<HYComment>> latest_;                    // the answer queue's
    Property<Ref<NMYouTubeFeed>> feed_{this, "feed"}; // changed on the main thread
};

} // namespace vela
