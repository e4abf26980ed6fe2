#include "SocialTest.h"
#include "libs/social/testplatforms/LocalYouTube.h"
#include "libs/social/youtube/NMYouTubeFeeds.h"
#include "libs/social/youtube/NMYoutubeLiveBroadcast.h"
#include "platform/data/UserDefaults.h"

#include <QElapsedTimer>

namespace vela {

using namespace testing;

namespace {

struct Owner : NMYouTubeFeedDelegate {
    explicit Owner(LocalProvider& server) : server(server) { tokens.add(server.issueTokens().access); }

    void youTubeFeedDidRespond(NMYouTubeFeed&, const QList<NMYouTubeFeedResult>& found) override {
        for (const auto& each : found) results.add(each);
    }
    void youTubeFeedDidFail(NMYouTubeFeed&, const Error& error) override { failures.add(error); }
    Seconds youTubeFeedRefreshInterval(NMYouTubeFeed&) override { return Seconds(0.01); }
    QString youTubeFeedRequestsAccessToken(NMYouTubeFeed&) override { return tokens.all().last(); }
    void youTubeFeedRequestsAccessTokenRefresh(NMYouTubeFeed&, std::function<void(const QString&)> done) override {
        tokens.add(canRenew ? server.issueTokens().access : QString());
        done(tokens.all().last());
    }

    LocalProvider& server;
    std::atomic<bool> canRenew = true;
    Heard<QString> tokens;
    Heard<NMYouTubeFeedResult> results;
    Heard<Error> failures;
};

const QString chatPath = "/youtube/v3/liveChat/messages", listPath = "/youtube/v3/liveBroadcasts";

} // namespace

class YouTube : public SocialTest {
protected:
    using Listing = void (NMYouTubeClient::*)(const QString&, const QString&, NMYouTubeClient::Completion) const;
    auto list(Listing listing) {
        const QString accessToken = token(youtube);
        return outcomeOf<QVariantMap>(
            [&](auto done) { (NMYouTubeClient::shared().*listing)(accessToken, "a&b", done); });
    }

    LocalYouTube& platform = addPlatform<LocalYouTube>(server(youtube));
    const Ref<Owner> owner = std::make_shared<Owner>(platform.server);
};

TEST_F(YouTube, ListsActiveThenUpcomingBroadcastsOfAllPages) {
    for (const char* id : {"a", "b", "c", "d", "e"}) platform.setBroadcast({id, QString("Show ") + id});
    platform.setBroadcast({.id = "z", .title = "Now", .status = "live", .boundStreamID = "s"});
    platform.setBroadcast({.id = "old", .status = "complete"});

    const auto advanced = list(&NMYouTubeClient::fetchLiveBroadcastsAdvanced);
    EXPECT_TRUE(advanced->wasOnMain);
    const QVariantList items = advanced->value->value("items").toList();
    QString ids;
    for (const QVariant& item : items) ids += NMYoutubeLiveBroadcast::parse(item)->id;
    EXPECT_EQ(ids, "zabcde");
    EXPECT_TRUE(std::ranges::any_of(platform.server.requests(listPath), [](const auto& request) {
        return request.query.endsWith("upcoming&pageToken=4&quotaUser=a%26b");
    }));

    const auto live = NMYoutubeLiveBroadcast::parse(items[0]);
    EXPECT_EQ(live->boundStreamID, "s");
    live->updateStatus("COMPLETE");
    EXPECT_TRUE(live->isValid);
    live->stop();
    EXPECT_FALSE(live->isValid);

    const auto chats = list(&NMYouTubeClient::fetchLiveChats)->value.value();
    EXPECT_EQ(chats.size(), 6);
    EXPECT_EQ(chats.value("chat-e"), json(R"({"title": "Show e"})"));
}

TEST_F(YouTube, AListingFailsWithEitherOfItsRequests) {
    for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
        if (reply.body.contains("items")) continue; // is a list, of nothing usable
        platform.server.answerNext(listPath, reply);
        const auto outcome = list(&NMYouTubeClient::fetchLiveChats);
        EXPECT_TRUE(!outcome->value && outcome->error) << name.toStdString();
    }
}

TEST_F(YouTube, PagesEndWhenTheirTokenRepeatsOrOneFails) {
    const Reply page{200, R"({"items": [{"id": "a", "snippet": {"title": "A"}}, {"id": "b"}], "nextPageToken": "n",
                              "pageInfo": {"resultsPerPage": 1, "totalResults": 9}})"};
    for (const Reply& second : {page, Reply{500}}) {
        platform.server.answerNext("/youtube/v3/channels", page);
        platform.server.answerNext("/youtube/v3/channels", second);
        const auto outcome = list(&NMYouTubeClient::fetchChannels);
        EXPECT_EQ(outcome->value, json(R"({"a": {"title": "A"}})").toMap());
        EXPECT_EQ(statusCodeOf(outcome->error).has_value(), second.status == 500);
    }
}

TEST_F(YouTube, TheChatGoesOnAfterARenewalWithNothingLostOrDoubled) {
    platform.postChatMessage("b", "Bea", "one");
    const auto feed = make<NMYouTubeLiveChatMessagesFeed>(platform.chatOf("b"), owner);
    ASSERT_TRUE(owner->results.reaches(1));
    platform.server.expireAccessTokens();
    ASSERT_TRUE(owner->tokens.reaches(2));
    platform.postChatMessage("b", "Cem", "two");
    ASSERT_TRUE(owner->results.reaches(2));

    platform.server.answerNext(chatPath, {403, R"({"error": {"code": 403}})"});
    ASSERT_TRUE(owner->failures.reaches(1));
    EXPECT_TRUE(errorResponseOf(owner->failures.all()[0]));
    EXPECT_EQ(owner->tokens.all().size(), 2);
    ASSERT_EQ(owner->results.all().size(), 2);
    const auto second = std::get<NMYouTubeLiveChatMessage>(owner->results.all()[1]);
    EXPECT_EQ(second.messageText, "two");
    EXPECT_EQ(second.author.displayName, "Cem");
}

TEST_F(YouTube, AFeedGoesOnWhereAnotherHasFailedUnlessThatPageIsGone) {
    platform.postChatMessage("b", "Bea", "one");
    const QString chat = platform.chatOf("b");
    auto feed = make<NMYouTubeLiveChatMessagesFeed>(chat, owner);
    ASSERT_TRUE(owner->results.reaches(1));
    int failures = 0;
    const auto pageAfter = [&](const Reply& failure) {
        platform.server.answerNext(chatPath, failure);
        EXPECT_TRUE(owner->failures.reaches(++failures));
        const qsizetype asked = platform.server.requests(chatPath).size();
        const auto next = make<NMYouTubeLiveChatMessagesFeed>(chat, owner);
        next->goOnAfter(*feed);
        feed = next;
        EXPECT_TRUE(spinUntil([&] { return platform.server.requests(chatPath).size() > asked; }, patience));
        return platform.server.requests(chatPath).value(asked).fields.value("pageToken");
    };
    EXPECT_EQ(pageAfter({503}), "1");
    EXPECT_EQ(pageAfter({403, R"({"error": {"code": 403}})"}), "1");
    EXPECT_EQ(pageAfter({400, R"({"error": {"code": 400}})"}), "");
}

TEST_F(YouTube, AFeedWaitsAsLongAsTheServerWishes) {
    platform.setPollingInterval(650);
    platform.postChatMessage("b", "Bea", "one");
    QElapsedTimer clock;
    clock.start();
    const auto feed = make<NMYouTubeLiveChatMessagesFeed>(platform.chatOf("b"), owner);
    ASSERT_TRUE(spinUntil([&] { return platform.server.requests(chatPath).size() >= 2; }, patience));
    EXPECT_GE(clock.elapsed(), 640); // load can only make it later
    EXPECT_EQ(platform.server.requests(chatPath)[1].fields.value("pageToken"), "1");
}

TEST_F(YouTube, AFeedSparesTheQuotaOfTheDay) {
    auto& defaults = UserDefaults::standard();
    defaults.remove(YouTubeQuota::SpentUnits);
    defaults.setValue(YouTubeQuota::DailyUnits, 120'000); // for a chat, pauses of 0.65 s
    QElapsedTimer clock;
    clock.start();
    const auto feed = make<NMYouTubeLiveChatMessagesFeed>(platform.chatOf("b"), owner);
    ASSERT_TRUE(spinUntil([&] { return platform.server.requests(chatPath).size() >= 2; }, patience));
    EXPECT_GE(clock.elapsed(), 640);
    EXPECT_EQ(defaults.value(YouTubeQuota::SpentUnits).toMap().first().toInt(), 2 * YouTubeQuota::chatCost);
}

TEST_F(YouTube, StatisticsComeUntilTheTokenCanNotBeRenewed) {
    platform.setBroadcast({.id = "b", .viewers = 42});
    const auto feed = make<NMYouTubeLiveBroadcastStatisticsFeed>("b", owner);
    ASSERT_TRUE(owner->results.reaches(1));
    EXPECT_EQ(std::get<NMYouTubeLiveBroadcastStatistics>(owner->results.all()[0]).concurrentViewers, 42);
    owner->canRenew = false;
    platform.server.answerNext("/youtube/v3/videos", {401});
    ASSERT_TRUE(owner->failures.reaches(1));
    EXPECT_EQ(owner->failures.all(), QList{Error()});
}

TEST_F(YouTube, AnInvalidatedFeedAsksNothing) {
    const auto dead = make<NMYouTubeLiveChatMessagesFeed>("chat", owner);
    dead->invalidate();
    const auto alive = make<NMYouTubeChannelStatisticsFeed>("1001", owner);
    ASSERT_TRUE(owner->results.reaches(2));
    EXPECT_EQ(std::get<NMYouTubeChannelStatistics>(owner->results.all()[0]).subscriberCount, 1200);
    EXPECT_TRUE(platform.server.requests(chatPath).isEmpty());
}

TEST_F(YouTube, MessagesKeepTheirTimeInEveryForm) {
    const QDateTime noon({2024, 3, 31}, {12, 0}, Qt::UTC);
    for (const char* text : {"2024-03-31T12:00:00.000Z", "2024-03-31T12:00:00Z", "2024-03-31T12:00:00.000001+00:00",
                             "2024-03-31T14:00:00+0200", "2024-03-31T07:00:00-05:00", "2024-03-31T12:00:00"}) {
        const QVariantMap item{{"kind", "youtube#liveChatMessage"}, {"snippet", QVariantMap{{"publishedAt", text}}}};
        EXPECT_EQ(NMYouTubeLiveChatMessage::parse(item)->publishedAt, noon) << text;
    }
    EXPECT_FALSE(NMYouTubeLiveChatMessage::parse({{"kind", "youtube#liveChatMessages"}}));
}

TEST_F(YouTube, StatisticsReadOnlyPlainCountsAndSurviveTheirDictionary) {
    const auto record =
        NMYouTubeChannelStatistics::parse(json(R"({"kind": "youtube#channel", "statistics": {"viewCount": "+7",
        "commentCount": 7, "subscriberCount": " 7", "videoCount": "99999999999999999999"}})")
                                              .toMap());
    EXPECT_EQ(record->viewCount, 7);
    EXPECT_EQ(record->commentCount | record->subscriberCount | record->videoCount, 0);
    QVariantMap dictionary = record->dictionary();
    EXPECT_EQ(dictionary.size(), 6);
    EXPECT_EQ(NMYouTubeChannelStatistics::fromDictionary(dictionary)->dictionary(), dictionary);
    dictionary.remove("videoCount");
    EXPECT_FALSE(NMYouTubeChannelStatistics::fromDictionary(dictionary));
}

} // namespace vela
