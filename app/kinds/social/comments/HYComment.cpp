#include "app/kinds/social/comments/HYComment.h"

#include "app/kinds/social/comments/StrangersInput.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/net/HttpClient.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

HYComment::HYComment() {
    uuid.storeSilently(UUIDString());
}

Ref<HYComment> HYComment::commentWithMessage(const QString& message, const QString& author,
                                             const QDateTime& publishedAt, const Ref<HYSocialSourceServiceInfo>& info) {
    const auto made = make<HYComment>();
    made->comment = message.left(LongestKeptText);
    made->userName = author.left(LongestKeptText);
    made->date = publishedAt;
    made->socialSourceServiceInfo = info;
    return made;
}

QImage HYComment::serviceIcon() const {
    const auto info = socialSourceServiceInfo();
    return info ? info->icon() : QImage();
}

QVariantMap HYComment::dictionaryRepresentation() const {
    QVariantMap dictionary;
    if (const auto info = socialSourceServiceInfo()) dictionary["StreamingService"] = info->name();
    if (!userName().isNull()) dictionary["UserName"] = shownText(userName, LongestShownName);
    if (date().isValid()) dictionary["Date"] = secondsSince2001(date);
    if (!comment().isNull()) dictionary["Comment"] = shownText(comment, LongestShownComment);
    if (!userImageURL().isEmpty()) dictionary["UserImageURL"] = userImageURL().toString(QUrl::FullyEncoded);
    return dictionary;
}

void HYComment::loadUserImage() {
    if (!userImage().isNull() || userImageURL().isEmpty()) return;
    const auto decode = [weak = weakOf(this)](const Result<HttpAnswer>& answer) {
        if (!answer || !answer->isSuccess() || weak.expired()) return;
        Queue::main().async([weak, picture = authorPictureFrom(answer->body)] {
            if (const auto self = weak.lock()) self->userImage = picture;
        });
    };
    sendRequest({.url = userImageURL(), .sizeLimit = 16 << 20}, Queue::global(), decode);
}

bool HYComment::isEqual(const HYComment& other) const {
    const auto isSame = [](const QString& one, const QString& another) {
        return !one.isNull() && !another.isNull() && one == another;
    };
    return isSame(comment, other.comment) && date() == other.date() && isSame(userName, other.userName);
}

size_t HYComment::hash() const {
    return qHashMulti(0, comment(), date(), userName());
}

} // namespace vela
