#pragma once

#include "platform/object/Object.h"

#include <QDateTime>
#include <QUrl>

namespace vela {

struct NMWebsnippetFeedItem_legacy {
    QString subject;
    QUrl link;
    QDateTime date; // invalid when the feed's can't be read; such an item never counts as unread

    friend bool operator==(const NMWebsnippetFeedItem_legacy&, const NMWebsnippetFeedItem_legacy&) = default;
};

// News about the product, and which of them the user has not seen yet. Belongs to the main thread.
class NMWebsnippetFeed_legacy : public Object {
public:
    using Items = QList<NMWebsnippetFeedItem_legacy>;

    // The product's own feed.
    static NMWebsnippetFeed_legacy& velaCastFeed();

    // The maker's feed of that name. The parameters, such as "?utm_source=app", go to the end of every address.
    explicit NMWebsnippetFeed_legacy(const QString& identifier, const QString& additionalParameters = {});
    NMWebsnippetFeed_legacy(const QUrl& feedURL, const QUrl& webURL, const QString& additionalParameters = {});

    // Posts NMWebsnippetFeedDidChangeNotification, after the handler was called with the unread items. After an error
    // the items stay as they were.
    void loadWithCompletionHandler(std::function<void(const Items& unreadItems, const Error& error)> handler);
    // Posts the notification, too.
    void markAsRead();
    // Shows with the next load.
    void markAsUnread();

    const Items& allItems() const { return allItems_; }
    const Items& unreadItems() const { return unreadItems_; }
    QUrl feedURL() const { return feedURL_; }
    QUrl webURL() const { return webURL_; }
    // The first unread item, else the feed's page.
    QUrl urlToOpenInBrowser() const; // only tests call it
    // Where the page's button leads back to, and what it says.
    void setReturnURL(const QString& url, const QString& buttonTitle = {}); // only tests call it

private:
    QString readDateKey() const;
    QDateTime readDate() const;
    Result<Items> parse(const QByteArray& json) const;
    void take(const Items& items);

    const QUrl feedURL_, webURL_;
    const QString additionalParameters_;
    Items allItems_, unreadItems_;
    QString returnURL_, returnButtonTitle_;
};

inline const QString NMWebsnippetFeedDidChangeNotification = QStringLiteral("NMWebsnippetFeedDidChangeNotification");

} // namespace vela
