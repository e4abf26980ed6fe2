#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"

#include "libs/social/facebook/GraphRequests.h"
#include "platform/data/Values.h"

namespace vela {

namespace NMFacebookSocialSourceAPIClient {

namespace {

const QStringList reactionTypes{"LIKE", "LOVE", "HAHA", "WOW", "SAD", "ANGRY", "THANKFUL", "PRIDE", "CARE"};

template <typename T> ValueStream<T> failure(NetworkError which) {
    return ValueStream<T>::fail(socialError(which));
}

// Asks for the object, or for its edge ("/polls").
ValueStream<GraphObject> request(const QString& id, const char* edge, QueryItems query, const QString& token) {
    if (token.isNull()) return failure<GraphObject>(NetworkError::noAccessToken);
    if (!isGraphID(id)) return failure<GraphObject>(NetworkError::invalidRequestURL);
    query.append({"access_token", token});
    return graphRequest(graphUrl(id + edge, query));
}

template <typename T> ValueStream<T> required(const std::optional<T>& value) {
    return value ? ValueStream<T>::just(*value) : failure<T>(NetworkError::invalidResponse);
}

// Makes a request whose answer must be an object.
ValueStream<QVariantMap> requestObject(const QString& id, const char* edge, const QueryItems& query,
                                       const QString& token) {
    return request(id, edge, query, token).flatMap(required<QVariantMap>);
}

std::optional<ValueStream<LiveVideo>> readLiveVideo(const QVariantMap& element, const Account& owner) {
    const QString id = textAt(element, {"id"}), planned = textAt(element, {"planned_start_time"});
    const QDateTime start = isoDateOf(planned.isNull() ? element.value("broadcast_start_time") : planned);
    if (id.isNull() || !start.isValid()) return std::nullopt;
    const QString title = stringValue(element.value("title")).value_or("(unnamed)");
    return ValueStream<LiveVideo>::just({id, title + " (" + shownDate(start) + ')',
                                         stringValue(element.value("description")).value_or(""), start, owner});
}

ValueStream<OwnedLiveVideos> liveVideosOf(const Account& owner, const QVariantMap& object) {
    return collectGraphList<LiveVideo>(object.value("live_videos"),
                                       [owner](const QVariantMap& element) { return readLiveVideo(element, owner); })
        .map([name = owner.name](const QList<LiveVideo>& videos) { return OwnedLiveVideos(name, videos); });
}

std::optional<Account> pageAccountOf(const QVariantMap& element) {
    if (!hasTexts(element, {"id", "name", "access_token"})) return std::nullopt;
    return Account{textAt(element, {"id"}), textAt(element, {"name"}), textAt(element, {"access_token"})};
}

} // namespace

ValueStream<FacebookReactions> getPostReactions(const QString& postID, const NMFacebookUserAccount& account) {
    QStringList fields;
    for (const QString& type : reactionTypes)
        fields.append(QStringLiteral("reactions.type(%1).limit(0).summary(1).as(%1)").arg(type));
    return requestObject(postID, "", {{"fields", fields.join(',')}}, account.accessToken())
        .map([](const QVariantMap& post) {
            FacebookReactions counts;
            for (const QString& type : reactionTypes)
                if (const auto count = wholeNumberOf(memberAt(post.value(type), {"summary", "total_count"})))
                    counts.insert(type, *count);
            return withTotal(counts);
        });
}

ValueStream<QVariantMap> getLivePolls(const QString& liveVideoID, const NMFacebookUserAccount& account) {
    const QString fields = "close_after_voting,default_open,id,question,show_gradient,show_results,status,"
                           "poll_options.limit(50){id,is_correct,order,text,total_votes}";
    return requestObject(liveVideoID, "/polls", {{"fields", fields}}, account.accessToken());
}

ValueStream<qint64> getPageLikes(const QString& pageID, const NMFacebookUserAccount& account) {
    return requestObject(pageID, "", {{"fields", "fan_count"}}, account.accessToken())
        .flatMap([](const QVariantMap& page) { return required(wholeNumberOf(page.value("fan_count"))); });
}

ValueStream<QList<OwnedLiveVideos>> getLiveVideos(const NMFacebookUserAccount& account) {
    using Owners = QList<OwnedLiveVideos>;
    const QString videos = R"(live_videos.broadcast_status(["LIVE","SCHEDULED_UNPUBLISHED","SCHEDULED_LIVE"]))"
                           "{id,title,description,planned_start_time,broadcast_start_time}";
    const QString fields = videos + ",accounts{id,name,access_token," + videos + '}';
    const QString token = account.accessToken(), name = account.userName();
    const auto readPage = [](const QVariantMap& element) {
        const auto page = pageAccountOf(element);
        return page ? liveVideosOf(*page, element) : failure<OwnedLiveVideos>(NetworkError::invalidResponse);
    };
    return requestObject("me", "", {{"fields", fields}}, token).flatMap([=](const QVariantMap& me) {
        const Account user{textAt(me, {"id"}), name.isNull() ? "(userName)" : name, token};
        if (user.id.isNull()) return failure<Owners>(NetworkError::invalidResponse);
        const auto own = liveVideosOf(user, me).map([](const OwnedLiveVideos& found) { return Owners{found}; });
        return allOf<Owners>({own, collectGraphList<OwnedLiveVideos>(me.value("accounts"), readPage)})
            .map([](const QList<Owners>& both) { return both[0] + both[1]; });
    });
}

ValueStream<QList<Page>> getPages(const NMFacebookUserAccount& account) {
    const auto readPage = [](const QVariantMap& element) {
        const auto page = pageAccountOf(element);
        return required(page ? std::optional(Page{page->id, page->name, *page}) : std::nullopt);
    };
    return request("me", "/accounts", {{"fields", "id,name,access_token"}}, account.accessToken())
        .flatMap(
            [=](const GraphObject& list) { return collectGraphList<Page>(list.value_or(QVariantMap()), readPage); });
}

ValueStream<QString> getTypeOfNode(const QString& identifier, const NMFacebookUserAccount& account) {
    const QString token = account.accessToken();
    return requestObject(identifier, "", {{"metadata", "1"}}, token).flatMap([=](const QVariantMap& node) {
        const auto type = stringValue(memberAt(node, {"metadata", "type"}));
        if (type != "video") return required(type);
        return request(identifier, "", {{"fields", "live_status"}}, token).map([](const GraphObject& video) {
            return QString(video && textAt(*video, {"live_status"}) == u"LIVE" ? "live_video" : "video");
        });
    });
}

ValueStream<QVariantMap> getAppGroups(const QString& appID, const QString& appAccessToken) {
    return requestObject(appID, "/app_installed_group", {}, appAccessToken);
}

} // namespace NMFacebookSocialSourceAPIClient

} // namespace vela
