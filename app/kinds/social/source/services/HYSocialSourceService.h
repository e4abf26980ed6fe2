#pragma once

#include "app/core/interfaces/RenderedSource.h"
#include "app/kinds/social/comments/HYComment.h"

#include <QIcon>

namespace vela {

class HYSocialSourceService;
class NMAccount;

// What a service follows. Each service has a kind of its own, and takes any other for none.
struct HYSocialSourceServiceConfiguration {
    virtual ~HYSocialSourceServiceConfiguration() = default;
};
using SocialConfiguration = Ref<const HYSocialSourceServiceConfiguration>;

class HYSocialSourceServiceDelegate {
public:
    virtual ~HYSocialSourceServiceDelegate() = default;
    // From any thread. The platform takes comments back when somebody there has deleted them, or banned their writer.
    virtual void socialSourceServiceDidReceiveComments(const QList<Ref<HYComment>>& comments) = 0;
    virtual void socialSourceServiceDidTakeBackComments(std::function<bool(const HYComment&)> which) = 0;
    // On the main thread, after each start.
    virtual void socialSourceServiceDidChangeName(HYSocialSourceService& service) = 0;
    virtual void socialSourceServiceDidChangeSummary(HYSocialSourceService& service) = 0;
};

// Follows one target at one platform for one account, hands on its comments and keeps its figures in `data`. From any
// thread. Releasing it stops it.
class HYSocialSourceService : public Object {
public:
    const Ref<NMAccount> account;
    const QIcon icon;
    const QString hyProtocolSocialServiceKey;     // under which the source publishes `data`
    Weak<HYSocialSourceServiceDelegate> delegate; // set before it is shared
    Property<QVariantMap> data{this, "data"};     // replaced whole; empty until something has come
    Property<HYTallyState> tallyState{this, "tallyState", HYTallyStateOff};
    Property<SocialConfiguration> configuration{this, "configuration"}; // changed by `start`

    virtual QString name() const;
    virtual QString summary() const = 0;
    QString description() const override { return name() + ' ' + summary(); }

    // Null stops it.
    virtual void start(const SocialConfiguration& wanted) = 0;
    virtual void restore(const QVariantMap& dictionary) = 0;
    // Empty without a configuration. Never holds a token.
    virtual QVariantMap dictionaryRepresentation() const = 0;

protected:
    HYSocialSourceService(Ref<NMAccount> account, const QString& iconType, QString key);

    // Stores the configuration; `restart` and the calls of the delegate follow on the main thread.
    void changeConfiguration(const SocialConfiguration& wanted);
    // Ends all that runs, and begins what the configuration asks for.
    virtual void restart() = 0;
    void announce(const QList<Ref<HYComment>>& comments) const;
    Ref<HYComment> makeComment(const QString& text, const QString& author, const QDateTime& date,
                               const QUrl& picture) const;

    // How a case of an enumeration and its value are stored.
    static QVariantMap storedCase(int number, const QVariant& value);
    static int caseIn(const QVariant& stored); // -1 without one
    static QVariant valueIn(const QVariant& stored);

private:
    const Ref<HYSocialSourceServiceInfo> socialServiceInfo_;
};

inline const QString HYProtocolSocialServiceKeyYouTube = QStringLiteral("hy_socialService_youtube");
inline const QString HYProtocolSocialServiceKeyFacebook = QStringLiteral("hy_socialService_facebook");
// Within a service's `data`. The messages are the dictionaries of the latest comments.
inline const QString HYProtocolSocialServiceYouTubeDataLiveChatMessages = QStringLiteral("liveChatMessages");
inline const QString HYProtocolSocialServiceYouTubeDataLiveBroadcastStatistics =
    QStringLiteral("liveBroadcastStatistics");
inline const QString HYProtocolSocialServiceYouTubeDataChannelStatistics = QStringLiteral("channelStatistics");
inline const QString HYProtocolSocialServiceFacebookMetricReactions = QStringLiteral("reactions");
inline const QString HYProtocolSocialServiceFacebookMetricPagelikes = QStringLiteral("pagelikes");

} // namespace vela
