#include "app/launch/services/News.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/launch/HYAppDelegate.h"
#include "libs/networking/WebAddresses.h"
#include "platform/threads/Log.h"
#include "platform/ui/Desktop.h"

#include <QDBusConnection>
#include <QDBusMessage>

namespace vela {

namespace {

// The item shows the first unread news, else the page with all of them.
void showNewsFeed() {
    auto& feed = NMWebsnippetFeed_legacy::velaCastFeed();
    const auto& items = feed.allItems();
    const QUrl link = items.isEmpty() ? feed.webURL() : items.first().link;
    showUnreadNews(0);
    feed.markAsRead();
    openURL(link);
}

void loadNews() {
    if (!hasMakersServers()) return;
    NMWebsnippetFeed_legacy::velaCastFeed().loadWithCompletionHandler(
        [](const NMWebsnippetFeed_legacy::Items& unread, const Error& error) {
            if (error) velaLog(LogGeneral, 3, "Unable to load feed: " + error.localizedDescription());
            showUnreadNews(unread.size());
        });
}

const bool added = addMenuEntry(
    {.menu = "Help", .place = 30, .title = "velaCast News", .action = "showNewsFeed:", .isOffered = hasMakersServers},
    [](const ActionSender&) { showNewsFeed(); });
const bool provided = LaunchSteps::provide("NewsFeed", loadNews);

} // namespace

void showUnreadNews(qsizetype count) {
    if (MenuItem* item = HYAppDelegate::shared()->mainMenu().itemWithAction("showNewsFeed:"))
        item->setIcon(count > 0 ? createBadgeCounterImage(unsigned(count), QColor::fromRgbF(0.036f, 0.315f, 0.816f))
                                : QIcon());
    updateDockBadgeWithCount(count);
}

void updateDockBadgeWithCount(qint64 count) {
    auto message = QDBusMessage::createSignal("/com/nemba/velaCast", "com.canonical.Unity.LauncherEntry", "Update");
    message << QStringLiteral("application://velacast.desktop")
            << QVariantMap{{"count", std::max<qint64>(count, 0)}, {"count-visible", count > 0}};
    QDBusConnection::sessionBus().send(message); // without a bus there is no dock either
}

} // namespace vela
