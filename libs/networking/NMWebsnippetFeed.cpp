#include "libs/networking/NMWebsnippetFeed.h"

#include "libs/foundation/BundleInformation.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/net/HttpClient.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

NMWebsnippetFeed_legacy::NMWebsnippetFeed_legacy(const QString& identifier, const QString& additionalParameters)
    : NMWebsnippetFeed_legacy(
          makersURL(NMNewsHostKey, QStringLiteral("/channels/connect/news/%1/inapp").arg(identifier)),
          makersURL(kNMCompanyHostKey, QStringLiteral("/connect/%1/news").arg(identifier)), additionalParameters) {}

NMWebsnippetFeed_legacy::NMWebsnippetFeed_legacy(const QUrl& feedURL, const QUrl& webURL,
                                                 const QString& additionalParameters)
    : feedURL_(feedURL.toString() + additionalParameters),
      webURL_(webURL.toString() + additionalParameters),
      additionalParameters_(additionalParameters) {}

NMWebsnippetFeed_legacy& NMWebsnippetFeed_legacy::velaCastFeed() {
    static const auto feed = make<NMWebsnippetFeed_legacy>(
        QStringLiteral("velacast"),
        QStringLiteral("?utm_source=velacast-app&utm_medium=cta-news-in-app&utm_campaign=velacast-inapp-news-button"));
    return *feed;
}

void NMWebsnippetFeed_legacy::loadWithCompletionHandler(std::function<void(const Items&, const Error&)> handler) {
    if (!handler) return;
    sendRequest({.url = feedURL_}, Queue::global(), [self = refOf(this), handler](const Result<HttpAnswer>& answer) {
        auto items = answer ? self->parse(answer->body) : Result<Items>(answer.error());
        Queue::main().async([=] {
            if (!items) return handler({}, items.error());
            self->take(*items);
            handler(self->unreadItems_, {});
            NotificationCenter::shared().post(NMWebsnippetFeedDidChangeNotification, self.get());
        });
    });
}

Result<NMWebsnippetFeed_legacy::Items> NMWebsnippetFeed_legacy::parse(const QByteArray& json) const {
    auto root = readJson(json);
    if (!root) return root.error();
    Items items;
    for (const QVariant& entry : root->toMap().value(QStringLiteral("feed")).toList()) {
        const QVariantMap member = entry.toMap();
        const auto subject = stringValue(member.value(QStringLiteral("subject")));
        const auto link = stringValue(member.value(QStringLiteral("link")));
        const auto date = stringValue(member.value(QStringLiteral("date")));
        if (!subject || !link || !date) continue;
        QDateTime published = QDateTime::fromString(*date, QStringLiteral("yyyy-MM-dd'T'HH:mm:ss.zzz'Z'"));
        published.setTimeSpec(Qt::UTC);
        items.append({*subject, QUrl(*link + additionalParameters_), published});
    }
    return items;
}

void NMWebsnippetFeed_legacy::take(const Items& items) {
    const QDateTime read = readDate();
    allItems_ = items;
    unreadItems_.clear();
    for (auto& item : items)
        if (item.date.isValid() && read < item.date) unreadItems_.append(item);
}

void NMWebsnippetFeed_legacy::markAsRead() {
    unreadItems_.clear();
    UserDefaults::standard().setValue(readDateKey(), QDateTime::currentDateTimeUtc());
    NotificationCenter::shared().post(NMWebsnippetFeedDidChangeNotification, this);
}

void NMWebsnippetFeed_legacy::markAsUnread() {
    UserDefaults::standard().remove(readDateKey());
}

QString NMWebsnippetFeed_legacy::readDateKey() const {
    return QStringLiteral("NMWebsnippetFeed:ReadDate:%1").arg(feedURL_.toString());
}

QDateTime NMWebsnippetFeed_legacy::readDate() const {
    const auto stored = dateValue(UserDefaults::standard().value(readDateKey()));
    return stored.value_or(dateSince2001(0));
}

QUrl NMWebsnippetFeed_legacy::urlToOpenInBrowser() const {
    QString address = (unreadItems_.isEmpty() ? webURL_ : unreadItems_.first().link).toString();
    if (!returnURL_.isEmpty()) {
        address += "/?returnUrl=" + returnURL_;
        if (!returnButtonTitle_.isEmpty()) address += "&returnButtonText=" + returnButtonTitle_;
    }
    return QUrl(address);
}

void NMWebsnippetFeed_legacy::setReturnURL(const QString& url, const QString& buttonTitle) {
    returnURL_ = url;
    returnButtonTitle_ = buttonTitle;
}

} // namespace vela
