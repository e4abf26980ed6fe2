#include "app/kinds/streaming/platforms/facebook/HYFacebookStreamDestination.h"

#include "libs/social/SocialReading.h"

namespace vela {

QString HYFacebookStreamDestination::compoundDescription() const {
    const auto owner = group();
    return QStringLiteral("%1 – %2").arg(owner ? owner->description() : "(unknown)", description());
}

bool HYFacebookStreamDestination::isUsersOwnWall() const {
    return dynamic_cast<const HYFacebookStreamNewsFeedDestination*>(this) &&
           std::dynamic_pointer_cast<HYFacebookStreamProfileDestinationGroup>(group());
}

QString HYFacebookStreamLiveVideoDestination::description() const {
    return name + " (" + shownDate(plannedStartTime) + ')';
}

} // namespace vela
