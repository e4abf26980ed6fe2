#include "SocialTest.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/social/facebook/NMFacebookLiveReactionFeed.h"
#include "libs/social/facebook/NMFacebookPollingFeeds.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "libs/social/testplatforms/LocalFacebook.h"

namespace vela {

using namespace testing;
using namespace NMFacebookSocialSourceAPIClient;

namespace {

using Feed = NMFacebookLiveReactionFeed;

struct Listener : NMFacebookLiveReactionFeedDelegate, NMFacebookPageLikesFeedDelegate {
    void facebookLiveReactionFeedReceivedComment(Feed&, const Feed::Comment& comment) override {
        comments.add(comment.authorName + ": " + comment.message);
    }
    void facebookLiveReactionFeedReceivedReactions(Feed&, const FacebookReactions& counts) override {
        reactions.add(counts);
    }
    void facebookLiveReactionFeedReceivedError(Feed&, const Error&, bool willReconnect) override {
        reconnects.add(willReconnect);
    }
    void facebookPageLikesFeed(NMFacebookPageLikesFeed&, qint64 count) override { likes.add(count); }

    Heard<QString> comments;
    Heard<FacebookReactions> reactions;
    Heard<bool> reconnects;
    Heard<qint64> likes;
};

} // namespace

class Facebook : public SocialTest {
protected:
    auto validate(const QString& id) {
        return outcomeOf<bool>([&](auto done) {
            validateObject(id, ann.accessToken(), [done](bool isLive, const auto& error) {
                done(isLive, error ? error->asNSError() : Error());
            });
        });
    }
    bool hasFollowers(const QString& id, int count) {
        return spinUntil([&] { return platform.followers(id) == count; }, patience);
    }

    LocalFacebook& platform = addPlatform<LocalFacebook>(server(facebook));
    const NMFacebookUserAccount ann{token(facebook), "Ann"};
    const Ref<Listener> listener = std::make_shared<Listener>();
};

TEST_F(Facebook, FindsTheVideosOfTheUserAndOfAllHisPages) {
    platform.setPage({"1", "One"});
    platform.setPage({"2", "Two"});
    const QString pageToken = platform.setPage({"3", "Three"}).accessToken;
    platform.setLiveVideo({"50", "1001", "Mine"});
    platform.setLiveVideo({"51", "3", "Theirs"});
    const auto account = std::dynamic_pointer_cast<NMFacebookAccount>(signIn(facebook));

    const auto owners = outcomeOf(getLiveVideos(account))->value.value();
    QStringList names;
    for (const auto& [name, videos] : owners) names.append(name + QString::number(videos.size()));
    ASSERT_EQ(names, (QStringList{"Ann1", "One0", "Two0", "Three1"}));
    const LiveVideo video = owners[3].second[0];
    EXPECT_TRUE(video.title.startsWith("Theirs ("));
    EXPECT_EQ(video.account.accessToken, pageToken);
    EXPECT_EQ(LiveVideo::fromDictionary(video.dictionary()), video);
    EXPECT_EQ(outcomeOf(getPages(ann))->value->size(), 3);

    platform.server.answerNext("/v8.0/me/accounts", {500});
    EXPECT_EQ(outcomeOf(getLiveVideos(ann))->error, statusCodeError(500));
    platform.server.answerNext("/v8.0/me/accounts", {200, R"({"data": [{"id": "1", "name": "No token"}]})"});
    EXPECT_EQ(outcomeOf(getPages(ann))->error, socialError(NetworkError::invalidResponse));
}

TEST_F(Facebook, EndsAListWithoutEnd) {
    platform.server.on("GET", "/v8.0/me/accounts", [this](const auto& request) {
        const QString next =
            platform.server.url("/v8.0/me/accounts?n=" + QString::number(request.fields.value("n").toInt() + 1));
        return Reply{200, R"({"data": [{"id": "1", "name": "", "access_token": ""}], "paging": {"next": ")" +
                              next.toUtf8() + "\"}}"};
    });
    EXPECT_EQ(outcomeOf(getPages(ann))->value->size(), 1000);
}

TEST_F(Facebook, ATypedIdentifierMakesNoOtherRequest) {
    for (const char* id : {"", "me/accounts", "..", "../x", "1?fields=x", "1#", "1%2F2", "1\n"}) {
        EXPECT_EQ(outcomeOf(getTypeOfNode(id, ann))->error, socialError(NetworkError::invalidRequestURL)) << id;
        EXPECT_EQ(validate(id)->error.userInfo().value("code"), "url");
        const auto feed = make<Feed>(id, ann, listener);
        settle();
    }
    EXPECT_EQ(outcomeOf(getPageLikes("", {}))->error, socialError(NetworkError::noAccessToken));
    EXPECT_TRUE(platform.server.requests().isEmpty());
}

TEST_F(Facebook, RefusalsKeepTheirCodeAndNoErrorHoldsTheToken) {
    const Error refusal = outcomeOf(getPageLikes("1", {"old", ""}))->error;
    EXPECT_TRUE(refusal.is(NMFacebookAPIErrorDomain, 190));
    EXPECT_EQ(refusal.localizedDescription(), "Invalid OAuth access token.");
    platform.server.answerNext("/v8.0/1", {400, R"({"error": {"code": "190"}})"});
    EXPECT_EQ(outcomeOf(getPageLikes("1", ann))->error,
              graphError({{"error", QVariantMap()}}));

    for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
        platform.server.answerNext("/v8.0/1", reply);
        const Error error = outcomeOf(getPageLikes("1", ann))->error;
        EXPECT_TRUE(error) << name.toStdString();
        for (const QVariant& value : error.userInfo())
            EXPECT_FALSE(value.toString().contains(LocalProvider::secretMark));
    }
}

TEST_F(Facebook, TellsWhatCanBeFollowed) {
    const Reply video{200, R"({"metadata": {"type": "video"}})"};
    const struct {
        QList<Reply> replies;
        bool isLive;
        QString code;
    } cases[] = {{{{200, R"({"status": "UNPUBLISHED"})"}}, true},
                 {{{200, R"({"status": "VOD"})"}}, false},
                 {{{200, R"({"status": "PROCESSING"})"}}, false, "Unknown"},
                 {{{400, R"({"error": {"code": "7", "message": "No"}})"}}, false, "7"},
                 {{{}}, false, "json"},
                 {{{.ending = Reply::Dropped}}, false, "data"},
                 {{video, {200, R"({"live_status": "LIVE"})"}}, true},
                 {{video, {200, R"({"live_status": "LIVE_STOPPED"})"}}, false},
                 {{video, {502, "<html>"}}, false, "Unknown"}};
    for (const auto& [replies, isLive, code] : cases) {
        for (const Reply& reply : replies) platform.server.answerNext("/v8.0/5", reply);
        const auto outcome = validate("5");
        EXPECT_EQ(outcome->value, isLive) << replies.last().body.constData();
        EXPECT_EQ(outcome->error.userInfo().value("code").toString(), code) << replies.last().body.constData();
    }
    platform.setLiveVideo({"5"});
    platform.setLiveVideo({.id = "6", .status = "VOD"});
    EXPECT_EQ(outcomeOf(getTypeOfNode("5", ann))->value, "live_video");
    EXPECT_EQ(outcomeOf(getTypeOfNode("6", ann))->value, "video");
}

TEST_F(Facebook, LikesGoOnAfterAFailedRequest) {
    using Activity = NMFacebookPollingFeed::Activity;
    platform.setPage({"1", "One", 1200});
    const auto feed = make<NMFacebookPageLikesFeed>("1", ann, listener);
    platform.server.answerNext("/v8.0/1", {500});
    feed->setActivity(Activity::preview);
    settle();
    feed->setActivity(Activity::preview);
    settle();
    EXPECT_EQ(platform.server.requests().size(), 1);
    feed->setActivity(Activity::live);
    feed->setActivity(Activity::inactive);
    ASSERT_TRUE(listener->likes.reaches(1));
    EXPECT_EQ(listener->likes.all(), QList<qint64>{1200});
}

TEST_F(Facebook, FollowsAVideoThroughALostConnection) {
    platform.setReactions("5", {{"LIKE", 3}, {"LOVE", 2}});
    const auto feed = make<Feed>("5", ann, listener);
    ASSERT_TRUE(listener->reactions.reaches(1));
    EXPECT_EQ(listener->reactions.all()[0], (FacebookReactions{{"LIKE", 3}, {"LOVE", 2}, {"_total", 5}}));
    ASSERT_TRUE(hasFollowers("5", 2));
    platform.setReactions("5", {{"WOW", 1}});
    platform.postComment("5", "Bea", "one");
    ASSERT_TRUE(listener->comments.reaches(1) && listener->reactions.reaches(2));
    EXPECT_EQ(listener->reactions.all()[1], (FacebookReactions{{"WOW", 1}, {"_total", 1}}));

    platform.dropFollowers();
    platform.postComment("5", "Cem", "two");
    ASSERT_TRUE(listener->reconnects.reaches(2) && hasFollowers("5", 2));
    platform.postComment("5", "Bea", "three");
    ASSERT_TRUE(listener->comments.reaches(3));
    EXPECT_EQ(listener->comments.all(), (QStringList{"Bea: one", "Cem: two", "Bea: three"}));
    EXPECT_EQ(listener->reconnects.all(), (QList{true, true}));
    feed->stop();
    EXPECT_TRUE(hasFollowers("5", 0));
}

TEST_F(Facebook, ReadsCommentsWhereverTheStreamIsCut) {
    const QByteArray events = "data: nonsense\r\n\r\n"
                              "data: {\"id\": \"1\", \"message\": \"No time\"}\r\n\r\n"
                              "data: {\"id\": \"2\", \"message\": \"Grüße 🎉\",\r\n"
                              "data: \"created_time\": \"2030-01-01T18:00:00+0000\"}\r\n\r\n";
    platform.server.answerNext(
        "/5/live_comments", {.speak = [events](LocalServer::Client& client) {
            client.write("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nTransfer-Encoding: chunked\r\n\r\n");
            for (const char byte : events) client.write("1\r\n" + QByteArray(1, byte) + "\r\n");
            client.waitForEnd();
        }});
    const auto feed = make<Feed>("5", ann, listener);
    ASSERT_TRUE(listener->comments.reaches(1));
    EXPECT_EQ(listener->comments.all(), QStringList{"Anonymous: Grüße 🎉"});
}

TEST_F(Facebook, ARefusedFeedDoesNotComeBackAndAStoppedOneOpensNothing) {
    const auto stopped = make<Feed>("4", ann, Weak<Listener>());
    stopped->stop();
    const auto refused = make<Feed>("5", NMFacebookUserAccount("old", ""), listener);
    ASSERT_TRUE(listener->reconnects.reaches(2)); // so the other's second has passed, too
    EXPECT_EQ(listener->reconnects.all(), (QList{false, false}));
    EXPECT_TRUE(platform.server.requests("/4/live_reactions").isEmpty());
}

TEST(FacebookReactions, TheTotalIsOursAndDoesNotOverflow) {
    constexpr qint64 most = std::numeric_limits<qint64>::max();
    EXPECT_EQ(withTotal({{"LIKE", most}, {"WOW", 2}}).value("_total"), most);
    EXPECT_EQ(withTotal({{"LIKE", 1}, {"_total", 9}}).value("_total"), 1);
}

} // namespace vela
