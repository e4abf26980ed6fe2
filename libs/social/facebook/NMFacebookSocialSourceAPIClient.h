#pragma once

#include "libs/social/errors/SocialErrors.h"
#include "libs/social/facebook/FacebookRecords.h"
#include "platform/threads/ValueStream.h"

// What the social source reads from the Graph API. From any thread. A stream asks when it is subscribed to, and gives
// one value on the `answerQueue` or an error: a `NetworkError`, or one of `graphRequest`. Without a token, or with an
// id that is not just one, it fails at once and sends nothing.

namespace vela {

namespace NMFacebookSocialSourceAPIClient {

// An owner's name, and his live and scheduled videos.
using OwnedLiveVideos = std::pair<QString, QList<LiveVideo>>;

ValueStream<FacebookReactions> getPostReactions(const QString& postID, const NMFacebookUserAccount& account);
// The answer as it came.
ValueStream<QVariantMap> getLivePolls(const QString& liveVideoID, const NMFacebookUserAccount& account);
ValueStream<qint64> getPageLikes(const QString& pageID, const NMFacebookUserAccount& account);

// The user's first, then those of each page that he manages.
ValueStream<QList<OwnedLiveVideos>> getLiveVideos(const NMFacebookUserAccount& account);
ValueStream<QList<Page>> getPages(const NMFacebookUserAccount& account);
// "page", "post" …; a "video" that is live now counts as "live_video".
ValueStream<QString> getTypeOfNode(const QString& identifier, const NMFacebookUserAccount& account);
// The answer as it came.
ValueStream<QVariantMap> getAppGroups(const QString& appID, const QString& appAccessToken);

struct LiveVideoIdError {
    QString code, subcode, message; // the subcode may be null
    // In the domain "LiveVideoIdError", with the three in the user info.
    Error asNSError() const;
};
using ValidationCompletion = std::function<void(bool isLive, const std::optional<LiveVideoIdError>& error)>;

// Whether the object is a live video that can be followed now; false without an error when it is known to be none.
// Completes once: at once when nothing can be sent, else on the `answerQueue`.
void validateObject(const QString& id, const QString& accessToken, ValidationCompletion completion);

} // namespace NMFacebookSocialSourceAPIClient

} // namespace vela
