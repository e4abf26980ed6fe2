#include "libs/networking/NMWebsnippetFeed.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

using namespace vela;
using vela::testing::LocalServer;
using vela::testing::spinUntil;
using Feed = NMWebsnippetFeed_legacy;

namespace {

const QByteArray News = R"({"feed": [
    {"subject": "new", "link": "https://a.example/new", "date": "2999-01-01T10:00:00.000Z", "other": 1},
    {"subject": "no date", "link": "https://a.example/x", "date": "soon"},
    {"subject": 5, "link": "https://a.example/x", "date": "2020-01-01T10:00:00.000Z"}, "text",
    {"subject": "old", "link": "https://a.example/old", "date": "2020-01-01T10:00:00.250Z"}]})";

QString subjects(const Feed::Items& items) {
    QStringList result;
    for (auto& item : items) result += item.subject;
    return result.join(", ");
}

// Loads the feed and answers the unread subjects, or "error".
QString load(Feed& feed) {
    std::optional<QString> result;
    feed.loadWithCompletionHandler(
        [&](const Feed::Items& unread, const Error& error) { result = error ? "error" : subjects(unread); });
    EXPECT_TRUE(spinUntil([&] { return result.has_value(); }));
    return result.value_or(QString());
}

} // namespace

TEST(NewsFeed, KnowsWhatTheUserHasNotRead) {
    QByteArray answer = News;
    LocalServer server([&](const LocalServer::Request&, LocalServer::Client& client) { client.answer(200, answer); });
    auto feed = make<Feed>(QUrl(server.url("/feed")), QUrl("https://web.example/news"), "?utm=1");
    int notices = 0;
    auto token = NotificationCenter::shared().observe(nullptr, NMWebsnippetFeedDidChangeNotification, feed.get(),
                                                      [&](Notification&) { notices++; });
    feed->markAsUnread();

    EXPECT_EQ(load(*feed), "new, old");
    EXPECT_EQ(notices, 1);
    EXPECT_EQ(subjects(feed->allItems()), "new, no date, old");
    EXPECT_EQ(feed->allItems().last().date.toMSecsSinceEpoch(), 1577872800250);
    EXPECT_EQ(feed->urlToOpenInBrowser(), QUrl("https://a.example/new?utm=1"));
    EXPECT_EQ(server.requests().value(0).target, "/feed?utm=1");

    feed->markAsRead();
    EXPECT_EQ(notices, 2);
    EXPECT_EQ(feed->urlToOpenInBrowser(), QUrl("https://web.example/news?utm=1"));
    feed->setReturnURL("velacast2://news", "Back");
    EXPECT_EQ(feed->urlToOpenInBrowser().toString(),
              "https://web.example/news?utm=1/?returnUrl=velacast2://news&returnButtonText=Back");
    EXPECT_EQ(load(*feed), "new"); // dated later than the reading

    answer = "<html>";
    EXPECT_EQ(load(*feed), "error");
    EXPECT_EQ(subjects(feed->allItems()), "new, no date, old");
    answer = "{\"feed\": 5}";
    EXPECT_EQ(load(*feed), "");
    EXPECT_TRUE(feed->allItems().isEmpty());
    feed->markAsUnread();
}
