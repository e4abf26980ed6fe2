#pragma once

#include "platform/object/Property.h"

#include <QDateTime>
#include <QUrl>

// The places where a Facebook user may go live. Nothing but `arePermissionsGranted` changes once they are listed.

namespace vela {

class HYFacebookStreamDestination;

class HYFacebookStreamDestinationGroup : public Object {
public:
    HYFacebookStreamDestinationGroup(QString identifier, QString name)
        : identifier(std::move(identifier)), name(std::move(name)) {}
    QString description() const override { return name; }

    const QString identifier, name;
    QList<Ref<HYFacebookStreamDestination>> destinations;
};

class HYFacebookStreamProfileDestinationGroup : public HYFacebookStreamDestinationGroup {
public:
    using HYFacebookStreamDestinationGroup::HYFacebookStreamDestinationGroup;
};

class HYFacebookStreamPageDestinationGroup : public HYFacebookStreamDestinationGroup {
public:
    HYFacebookStreamPageDestinationGroup(QString identifier, QString name, QString accessToken)
        : HYFacebookStreamDestinationGroup(std::move(identifier), std::move(name)),
          accessToken(std::move(accessToken)) {}
    const QString accessToken;
};

class HYFacebookStreamDestination : public Object {
public:
    HYFacebookStreamDestination(QString identifier, QString name, const Ref<HYFacebookStreamDestinationGroup>& group)
        : identifier(std::move(identifier)), name(std::move(name)), group_(group) {}

    const QString identifier, name;
    Property<bool> arePermissionsGranted{this, "arePermissionsGranted", true};
    // The group owns its destinations: null once it is gone.
    Ref<HYFacebookStreamDestinationGroup> group() const { return group_.lock(); }
    QString description() const override { return name; }
    QString compoundDescription() const;
    bool isUsersOwnWall() const;
    virtual bool needsCreation() const { return true; }

private:
    const Weak<HYFacebookStreamDestinationGroup> group_;
};

class HYFacebookStreamNewsFeedDestination : public HYFacebookStreamDestination {
public:
    explicit HYFacebookStreamNewsFeedDestination(const Ref<HYFacebookStreamDestinationGroup>& group)
        : HYFacebookStreamDestination(group->identifier, QStringLiteral("News Feed"), group) {}
};

class HYFacebookStreamGroupDestination : public HYFacebookStreamDestination {
public:
    using HYFacebookStreamDestination::HYFacebookStreamDestination;
};

class HYFacebookStreamEventDestination : public HYFacebookStreamDestination {
public:
    using HYFacebookStreamDestination::HYFacebookStreamDestination;
};

struct ScheduledLiveVideo {
    QString streamDescription;
    QUrl streamURL, permalinkURL; // the first holds the stream key
    QDateTime plannedStartTime;
};

class HYFacebookStreamLiveVideoDestination : public HYFacebookStreamDestination, public ScheduledLiveVideo {
public:
    HYFacebookStreamLiveVideoDestination(QString identifier, QString name,
                                         const Ref<HYFacebookStreamDestinationGroup>& group, ScheduledLiveVideo video)
        : HYFacebookStreamDestination(std::move(identifier), std::move(name), group),
          ScheduledLiveVideo(std::move(video)) {}
    QString description() const override;
    bool needsCreation() const override { return false; }
};

} // namespace vela
