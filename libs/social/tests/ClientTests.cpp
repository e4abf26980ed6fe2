#include "SocialTest.h"
#include "libs/accounts/web/Answers.h"
#include "libs/social/SocialNetworking.h"
#include "libs/social/backend/NMNembaAPIClient.h"
#include "libs/social/boxcast/NMBoxCastClient.h"
#include "libs/social/errors/BoxCastError.h"
#include "libs/social/periscope/NMPeriscopeBroadcast.h"
#include "libs/social/periscope/NMPeriscopeClient.h"
#include "libs/social/screen9/NMScreen9Client.h"
#include "libs/social/testplatforms/LocalBoxCast.h"
#include "libs/social/testplatforms/LocalPeriscope.h"
#include "libs/social/testplatforms/LocalScreen9.h"

namespace vela {

using namespace testing;

class SocialClient : public SocialTest {
protected:
    static void SetUpTestSuite() { setupSocialNetworkingFramework(); }

    auto getList(const QList<Reply>& replies) {
        for (const Reply& reply : replies) api.answerNext("/list", reply);
        return outcomeOf<QVariant>([&](auto done) {
            client.getJSON("/list", QVariantMap{{"q", "x"}}, bearerHeader("t"), done);
        });
    }

    LocalProvider& api = server(boxCast);
    const NMSocialClient client{api.url()};
};

TEST_F(SocialClient, JudgesAnswersAndJoinsPages) {
    const auto paged = [](const char* body, const QByteArray& next) {
        return Reply{200, body, {"X-Pagination: {\"total\":9,\"next\":" + next + '}'}};
    };
    const Reply linked{200, R"({"items": [{"a": 1}], "next": "/list?2", "more": 1})"};
    const Error merging = socialError(JSONError::mergingFailed);
    const struct {
        const char* name;
        QList<Reply> replies;
        QByteArray value;
        Error error;
        bool isOnMain = true;
    } cases[] = {
        {"one page", {{200, "[1]"}}, "[1]", {}, false},
        {"empty", {{}}, {}, {}, false},
        {"HTML", {{404, "<html>"}}, {}, statusCodeError(404)},
        {"created", {{201, R"({"id": 1})"}}, {}, errorResponseError({{"id", 1}})},
        {"by header", {paged("[1]", "1"), paged("[2]", "2"), {200, "[3]"}}, "[1, 2, 3]"},
        {"objects", {paged(R"({"a": 1, "b": 1})", "1"), {200, R"({"b": 2})"}}, R"({"a": 1, "b": 2})"},
        {"next is null", {paged("[1]", "null")}, "[1]", {}, false},
        {"next again", {paged("[1]", "1"), paged("[2]", "1")}, "[1, 2]"},
        {"later page fails", {paged("[1]", "1"), {500}}, {}, merging},
        {"later page differs", {paged("[1]", "1"), {200, "{}"}}, {}, merging},
        {"by link",
         {linked, {200, R"({"items": [{"a": 2}], "next": "/list?3"})"}, {200, R"({"items": [{"a": 3}]})"}},
         R"({"items": [{"a": 1}, {"a": 2}, {"a": 3}]})"},
        {"link again", {linked, linked}, R"({"items": [{"a": 1}, {"a": 1}]})"},
        {"linked page fails", {linked, {500}}, {}, statusCodeError(500)},
        {"linked page has no items", {linked, {200, "{}"}}, {}, merging},
        {"header before link", {{200, linked.body, {"x-pagination: {}"}}}, linked.body, {}, false},
        {"asked too often", {{429, R"({"error": "too_many_requests"})"}}, {}, statusCodeError(429)},
        {"out of order", {{503, R"({"error": {"code": 503, "message": "Backend Error"}})"}}, {}, statusCodeError(503)},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const qsizetype before = api.requests().size();
        const auto outcome = getList(each.replies);
        EXPECT_EQ(outcome->value, each.value.isEmpty() ? std::nullopt : std::optional(json(each.value)));
        EXPECT_EQ(outcome->error, each.error);
        EXPECT_EQ(outcome->wasOnMain, each.isOnMain);
        EXPECT_EQ(api.requests().size() - before, each.replies.size());
    }
    const auto third = api.requests()[6];
    EXPECT_EQ(third.method, "GET");
    EXPECT_EQ(json(third.body), json(R"({"q": "x", "p": "2"})"));
    EXPECT_EQ(third.headers.value("accept"), "application/json");
    EXPECT_EQ(third.token, "t");
}

TEST_F(SocialClient, EndsAChainWithoutEnd) {
    api.on("GET", "/list", [](const auto& request) {
        return Reply{200, "[0]", {"x-pagination: next:" + QByteArray::number(request.fields.value("p").toInt() + 1)}};
    });
    EXPECT_EQ(getList({})->value->toList().size(), 1000);
}

TEST_F(SocialClient, KeepsTheTokenFromOtherServers) {
    LocalProvider& other = server(vimeo);
    const QString next = '@' + QUrl(other.url()).authority() + "/list";
    EXPECT_TRUE(getList({Reply::json(QVariantMap{{"items", QVariantList()}, {"next", next}})})->value);
    EXPECT_TRUE(other.requests().isEmpty());
}

TEST_F(SocialClient, ReportsABrokenConnectionWithoutItsBytes) {
    const auto outcome = getList({{.body = R"({"a": 1}        )", .ending = Reply::Cut}});
    EXPECT_EQ(outcome->error.domain(), UrlErrorDomain);
    EXPECT_FALSE(outcome->error.userInfo().contains(HttpReceivedDataKey));
}

TEST_F(SocialClient, FailsAtOnceWhenNoRequestCanBeFormed) {
    QList<Error> errors;
    const auto note = [&](const auto&, const Error& error) { errors.append(error); };
    NMSocialClient().getJSON("/list", {}, {}, note);
    client.post("/list", QVariantMap{{"when", QDateTime::currentDateTime()}}, {}, note);
    EXPECT_EQ(errors, (QList{socialError(NMSocialNetworkingRequestError::urlNotProvided),
                             socialError(JSONError::serialization)}));
}

TEST_F(SocialClient, HandsOverRawDataEvenWhenItIsNoJson) {
    api.answerNext("/x", {200, "gone"});
    const auto outcome = outcomeOf<QByteArray>([&](auto done) { client.deleteWithPath("/x", {}, done); });
    EXPECT_EQ(outcome->value, "gone");
    EXPECT_EQ(outcome->error, socialError(JSONError::parsing));
    EXPECT_EQ(api.requests().last().method, "DELETE");
}

TEST_F(SocialClient, BoxCastKeepsWhatCanBeStreamedTo) {
    auto& platform = addPlatform<LocalBoxCast>(api);
    const auto channels = [&] {
        return outcomeOf<NMBoxCastClient::Channels>([&](auto done) {
            NMBoxCastClient::shared().fetchChannelList("account/channels", bearerHeader(api.issueTokens().access),
                                                       done);
        });
    };
    EXPECT_EQ(channels()->error, socialError(JSONError::noArrayProvided));
    for (const char* id : {"c1", "c2", "c3"}) platform.addChannel(id, id);
    for (const char* id : {"a", "b", "c", "d"}) platform.setBroadcast({id, id, "c3", *id != 'b'});
    platform.setBroadcast({"e", "e", "c1", false});
    api.answerNext("/broadcasts/c", {500});
    EXPECT_EQ(channels()->error, statusCodeError(500)); // or nobody would know that "c" is missing

    const auto found = channels()->value.value();
    ASSERT_EQ(found.size(), 1);
    ASSERT_EQ(found[0]->broadcasts.size(), 3);
    const auto last = found[0]->broadcasts.at(2);
    EXPECT_EQ(last->rtmpURL().toString(), platform.ingestUrl() + '/' + platform.keyOf("d"));
    EXPECT_EQ(last->startDate, QDateTime({2030, 12, 30}, {18, 0}, Qt::UTC)); // in the first week of 2031
    EXPECT_EQ(api.requests("/channels/c3/broadcasts")[0].fields.value("q"), "timeframe:future timeframe:current");
}

TEST_F(SocialClient, BoxCastCompletesWhenTheLastEntryIsOfNoUse) {
    addPlatform<LocalBoxCast>(api).setBroadcast({"a", "A", "c"});
    const auto entry = [](const QByteArray& start, const QByteArray& timeframe) -> QByteArray {
        return R"({"id": "a", "name": "", "channel_id": "c", "description": "", "preview": "", "viewer_url": "",
                   "stops_at": "2030-01-01T00:00:00Z", "starts_at": ")" +
               start + R"(", "timeframe": ")" + timeframe + "\"},";
    };
    api.answerNext("/list",
                   {200, '[' + entry("2030-01-01T00:00:00Z", "current") + entry("2030-01-01T00:00:00Z", "past") +
                             entry("2030-01-01T00:00:00.5Z", "future") + "7]"});
    const auto outcome = outcomeOf<NMBoxCastClient::Broadcasts>([&](auto done) {
        NMBoxCastClient::shared().fetchBroadcastList("list", bearerHeader(api.issueTokens().access), done);
    });
    EXPECT_EQ(outcome->value->size(), 1);
}

TEST_F(SocialClient, Screen9GivesEachChannelItsOwnEvents) {
    auto& platform = addPlatform<LocalScreen9>(server(screen9));
    for (const char* id : {"1", "12", "7"}) platform.addChannel(id, id);
    platform.addEvent("12", "2030-05-01T10:00:00");
    platform.addEvent("7", "2030-06-01T10:00:00");
    platform.addEvent("7", "2030-06-02T10:00:00Z");
    const auto channels = [&](const QString& token) {
        return outcomeOf<NMScreen9Client::Channels>([&](auto done) {
            NMScreen9Client::shared().fetchLiveChannelList("11/live/channels/", "11", bearerHeader(token), done);
        });
    };
    const auto found = channels(token(screen9))->value.value();
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[1]->ingestStream, platform.keyOf("7"));
    EXPECT_EQ(found[1]->ingestUrls, QStringList{platform.ingestUrl()});
    ASSERT_EQ(found[1]->events.size(), 1);
    EXPECT_EQ(NMScreen9DateFormatter::stringFromDate(found[1]->events[0].startDate), "2030-06-01T10:00:00");
    EXPECT_EQ(channels("old")->error, socialError(JSONError::noDictionaryProvided));
    server(screen9).answerNext("/11/live/events", {503});
    EXPECT_FALSE(channels(token(screen9))->value);
}

TEST_F(SocialClient, PeriscopeCreatesPublishesAndStops) {
    auto& platform = addPlatform<LocalPeriscope>(server(periscope));
    const auto shared = NMPeriscopeClient::shared();
    const HttpHeaders header = bearerHeader(token(periscope));
    const auto created =
        outcomeOf<QVariantMap>([&](auto done) { shared.createBroadcast("/broadcast/create", header, {}, done); });
    const auto broadcast = NMPeriscopeBroadcast::parse(created->value.value());
    ASSERT_TRUE(broadcast);
    EXPECT_EQ(broadcast->streamKey, platform.keyOf(broadcast->id));
    EXPECT_EQ(broadcast->rtmpURL, QUrl(platform.ingestUrl()));

    const QVariantMap parameters{{"broadcast_id", broadcast->id}, {"title", "News"}};
    const auto publish = [&] {
        return outcomeOf<bool>(
            [&](auto done) { shared.publishBroadcast("/broadcast/publish", header, parameters, done); });
    };
    const auto stop = [&] {
        return outcomeOf<bool>(
            [&](auto done) { shared.stopBroadcasting("/broadcast/stop", header, parameters, done); });
    };
    platform.server.answerNext("/v1/broadcast/publish", {200, R"({"broadcast": {"state": "ended"}})"});
    EXPECT_EQ(publish()->error, socialError(JSONError::noValueProvided));
    EXPECT_EQ(publish()->value, true);
    for (const auto& [name, reply] : LocalProvider::brokenReplies()) {
        platform.server.answerNext("/v1/broadcast/stop", reply);
        EXPECT_EQ(stop()->value, reply.body == "{}") << name.toStdString();
    }
    EXPECT_EQ(stop()->value, true);
    EXPECT_EQ(platform.broadcasts()[0].title, "News");
    EXPECT_EQ(platform.broadcasts()[0].stops, 1);
}

TEST_F(SocialClient, ChecksAChannelAsOnePathSegment) {
    api.on("GET", "/api/channels/*",
           [](const auto& request) { return Reply{request.path.endsWith("a%2Fb%3Fc") ? 200 : 204}; });
    const auto check = [&](const QString& channel, const NMUserAccount& account) {
        return outcomeOf<bool>([&](auto done) {
            NMNembaAPIClient::checkChannelID(api.url(), channel, {{"CFBundleVersion", "2.5M"}}, account, done);
        });
    };
    const NMUserAccount ann("t", "Ann");
    EXPECT_EQ(check("a", {})->error, socialError(NetworkError::noAccessToken));
    EXPECT_EQ(check("..", ann)->error, socialError(NetworkError::invalidRequestURL));
    EXPECT_EQ(check("a", ann)->error, socialError(NetworkError::invalidResponse));
    EXPECT_EQ(check("a/b?c", ann)->value, true);
    ASSERT_EQ(api.requests().size(), 2);
    EXPECT_EQ(api.requests()[1].headers.value("x-nemba-app-version"), "2.5");
}

TEST(SocialErrors, AreFoundAgainByDomainAndCode) {
    using NMSocialNetworkingErrorConverter::fetchDescription;
    EXPECT_EQ(fetchDescription(statusCodeError(404)), "Status code is 0.");
    EXPECT_EQ(fetchDescription(Error(SocialJSONErrorDomain, 4)), "JSON array is empty.");
    EXPECT_EQ(fetchDescription(Error(SocialJSONErrorDomain, -1)), "An unknown network JSON object error occurred.");
    EXPECT_EQ(fetchDescription(Error(SocialJSONErrorDomain.toLower(), 4)), std::nullopt);
    EXPECT_EQ(boxCastErrorFrom(R"({"error": "unsupported_grant_type"})"), BoxCastError::unsupportedGrantType);
    EXPECT_EQ(boxCastErrorFrom(R"({"error": "NOT_FOUND"})"), BoxCastError::unknown);
    EXPECT_EQ(boxCastErrorFrom(R"({"error": 5})"), std::nullopt);
}

} // namespace vela
