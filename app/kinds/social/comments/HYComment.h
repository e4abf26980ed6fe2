#pragma once

#include "app/kinds/social/comments/HYSocialSourceServiceInfo.h"

#include <QDateTime>
#include <QUrl>

namespace vela {

// One message of a viewer. Made and read on any thread; once a show has it only its flags and its picture change.
// What it lacks is null, which for a text is not the same as empty.
class HYComment : public Object {
public:
    HYComment();
    static Ref<HYComment> commentWithMessage(const QString& message, const QString& author,
                                             const QDateTime& publishedAt, const Ref<HYSocialSourceServiceInfo>& info);

    Property<bool> isFavorite{this, "isFavorite"}, isLive{this, "isLive"};
    Property<QString> uuid{this, "uuid"};
    // What the platform calls the message and its writer, by which it takes them back.
    Property<QString> messageID{this, "messageID"}, writerID{this, "writerID"};
    Property<QString> userName{this, "userName"};
    Property<QUrl> userImageURL{this, "userImageURL"};
    Property<QImage> userImage{this, "userImage"};
    Property<Ref<HYSocialSourceServiceInfo>> socialSourceServiceInfo{this, "socialSourceServiceInfo"};
    Property<QDateTime> date{this, "date"};
    Property<QString> comment{this, "comment"};
    Property<QUrl> attachmentURL{this, "attachmentURL"}, attachmentImageURL{this, "attachmentImageURL"};
    Property<QImage> attachmentImage{this, "attachmentImage"};
    Computed<QImage> socialSourceServiceIcon{
        this, "socialSourceServiceIcon", {"socialSourceServiceInfo.icon"}, [this] { return serviceIcon(); }};

    // As compositions get it, with no more text than can be drawn in time.
    QVariantMap dictionaryRepresentation() const;
    // Returns at once; `userImage` is set later. After a failure the next call tries again. Of all comments the last
    // 200 that were asked have their pictures. Main thread.
    void loadUserImage();

    // By text, author and date. One without text or author equals none.
    bool isEqual(const HYComment& other) const;
    size_t hash() const;

private:
    QImage serviceIcon() const;
};

// Posted by a show on the main thread, with a list of the comments that it has taken.
inline const QString HYNewCommentsApprovedNotification = QStringLiteral("HYNewCommentsApprovedNotification");
inline const QString HYNewCommentsUserInfoKey = QStringLiteral("HYNewCommentsKey");

} // namespace vela
