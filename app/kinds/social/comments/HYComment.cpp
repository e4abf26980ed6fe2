#include "app/kinds/social/comments/HYComment.h"

#include "app/kinds/social/comments/StrangersInput.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/net/HttpClient.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/ThreadChecks.h"

#include <deque>

namespace vela {

// A window shows few pictures at a time, and a show may have a hundred thousand comments.
static void keepPictureOf(const Ref<HYComment>& comment) {
    constexpr size_t most = 200;
    static auto& latest = *new std::deque<Weak<HYComment>>;
    std::erase_if(latest, [&](const auto& each) { return each.expired() || each.lock() == comment; });
    latest.push_back(comment);
    if (latest.size() <= most) return;
    const auto oldest = latest.front().lock();
    latest.pop_front();
    if (oldest) oldest->userImage = QImage();
}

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
    requireMainThread();
    if (!userImage().isNull()) return keepPictureOf(refOf(this));
    if (userImageURL().isEmpty()) return;
    const auto decode = [weak = weakOf(this)](const Result<HttpAnswer>& answer) {
        if (!answer || !answer->isSuccess() || weak.expired()) return;
        Queue::main().async([weak, picture = authorPictureFrom(answer->body)] {
            const auto self = weak.lock();
            if (!self) return;
            self->userImage = picture;
            keepPictureOf(self);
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
