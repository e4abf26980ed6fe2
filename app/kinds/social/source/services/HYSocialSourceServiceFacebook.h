#pragma once

#include "app/kinds/social/source/services/HYSocialSourceService.h"
#include "libs/social/facebook/NMFacebookLiveReactionFeed.h"
#include "libs/social/facebook/NMFacebookPollingFeeds.h"

#include <QUuid>

namespace vela {

class HYOutputDestinationManager;
struct Notification;

// Follows the comments and reactions of a live video, the likes of a page or the reactions to a post. Counts are asked
// for as often as the tally state warrants.
class HYSocialSourceServiceFacebook : public HYSocialSourceService,
                                      public NMFacebookLiveReactionFeedDelegate,
                                      public NMFacebookPageLikesFeedDelegate,
                                      public NMFacebookPostReactionsFeedDelegate {
public:
    using LiveVideo = NMFacebookSocialSourceAPIClient::LiveVideo;
    using Page = NMFacebookSocialSourceAPIClient::Page;
    struct Configuration : HYSocialSourceServiceConfiguration {
        enum Kind { liveCommentsAndReactions, pageLikes, postReactions }; // stored as the number
        // A typed id will do for each kind. A UUID is that of a stream output, whose live video is followed.
        using Target = std::variant<QString, LiveVideo, Page, QUuid>;
        Configuration(Kind kind, Target target) : kind(kind), target(std::move(target)) {}
        bool operator==(const Configuration& other) const { return kind == other.kind && target == other.target; }
        Kind kind;
        Target target;
    };

    HYSocialSourceServiceFacebook(const Ref<NMFacebookAccount>& account,
                                  Weak<HYOutputDestinationManager> outputDestinationProvider, QString sourceName);

    const QString sourceName; // for its alert

    Ref<const Configuration> ownConfiguration() const;
    QString name() const override;
    QString summary() const override;
    // An equal configuration restarts nothing.
    void start(const SocialConfiguration& wanted) override;
    void restore(const QVariantMap& dictionary) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    void setup() override;

private:
    static SocialConfiguration decode(const QVariantMap& dictionary);
    void restart() override;
    void followOutput(const QUuid& output);
    void streamingDidChange(const QUuid& output, const Notification& change);
    void startReceivingLiveComments(const QString& identifier);
    void stopReceivingLiveComments();
    void propagateTallyState();
    void takeCounts(const Object& feed, const QString& key, const QVariant& counts);
    NMFacebookUserAccount user() const;

    void facebookLiveReactionFeedReceivedComment(NMFacebookLiveReactionFeed& feed,
                                                 const NMFacebookLiveReactionFeed::Comment& comment) override;
    void facebookLiveReactionFeedReceivedReactions(NMFacebookLiveReactionFeed& feed,
                                                   const FacebookReactions& reactions) override;
    void facebookLiveReactionFeedReceivedError(NMFacebookLiveReactionFeed& feed, const Error& error,
                                               bool willReconnect) override;
    void facebookPageLikesFeed(NMFacebookPageLikesFeed& feed, qint64 likes) override;
    void facebookPostReactionsFeed(NMFacebookPostReactionsFeed& feed, const FacebookReactions& reactions) override;

    const Weak<HYOutputDestinationManager> outputDestinationProvider_;
    // Main thread.
    Ref<NMFacebookLiveReactionFeed> liveCommentsAndReactions_;
    Ref<NMFacebookPollingFeed> pollingFeed_;
    uint64_t check_ = 0; // of a live video; answers to earlier ones are ignored
    std::vector<Token> outputDestinationObservers_;
    Token tallyObserver_;
};

} // namespace vela
