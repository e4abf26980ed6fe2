#include "app/kinds/social/source/services/HYSocialSourceService.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/kinds/social/comments/StrangersInput.h"
#include "libs/accounts/NMAccount.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

namespace vela {

HYSocialSourceService::HYSocialSourceService(Ref<NMAccount> owner, const QString& iconType, QString key)
    : account(std::move(owner)),
      icon(numberedImage(std::nullopt, iconType, HYImageRepositoryPurpose)),
      hyProtocolSocialServiceKey(std::move(key)),
      socialServiceInfo_(make<HYSocialSourceServiceInfo>(account->serviceName(), bitmapOf(account->serviceImage()))) {}

QString HYSocialSourceService::name() const {
    const QString user = account->userName();
    return user.isEmpty() ? account->serviceName() : account->serviceName() + " - " + user;
}

void HYSocialSourceService::changeConfiguration(const SocialConfiguration& wanted) {
    const QVariantMap before = dictionaryRepresentation();
    configuration = wanted;
    const bool isAnother = dictionaryRepresentation() != before;
    dispatch_async_to_main_if_needed([weak = weakOf(this), isAnother] {
        const auto self = weak.lock();
        if (!self) return;
        self->restart();
        if (isAnother) self->data = QVariantMap();
        if (const auto owner = self->delegate.lock()) {
            owner->socialSourceServiceDidChangeName(*self);
            owner->socialSourceServiceDidChangeSummary(*self);
        }
    });
}

void HYSocialSourceService::announce(const QList<Ref<HYComment>>& comments) const {
    if (const auto owner = delegate.lock()) owner->socialSourceServiceDidReceiveComments(comments);
}

Ref<HYComment> HYSocialSourceService::makeComment(const QString& text, const QString& author, const QDateTime& date,
                                                  const QUrl& picture) const {
    const auto comment = HYComment::commentWithMessage(text, author, date, socialServiceInfo_);
    comment->userImageURL = webAddressOrNone(picture);
    return comment;
}

QVariantMap HYSocialSourceService::storedCase(int number, const QVariant& value) {
    return {{"rawValue", number}, {"associatedValue", value}};
}

int HYSocialSourceService::caseIn(const QVariant& stored) {
    return fromVariant<int>(stored.toMap().value("rawValue")).value_or(-1);
}

QVariant HYSocialSourceService::valueIn(const QVariant& stored) {
    return stored.toMap().value("associatedValue");
}

} // namespace vela
