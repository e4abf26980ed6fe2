#include "libs/social/testplatforms/LocalFacebook.h"

#include "libs/accounts/web/OAuth2.h"
#include "platform/data/Json.h"

#include <QDateTime>

namespace vela::testing {

static QByteArray chunk(const QByteArray& bytes) {
    return QByteArray::number(bytes.size(), 16) + "\r\n" + bytes + "\r\n";
}

LocalFacebook::Page LocalFacebook::setPage(Page page) {
    if (page.accessToken.isEmpty()) page.accessToken = server.issueTokens().access;
    std::lock_guard lock(mutex_);
    return *pages_.insert(page.id, page);
}

void LocalFacebook::setLiveVideo(const LiveVideo& video) {
    std::lock_guard lock(mutex_);
    videos_.insert(video.id, video);
}

void LocalFacebook::addGroup(const QString& id, const QString& name, bool hasAppInstalled) {
    std::lock_guard lock(mutex_);
    groups_.append(Map{{"id", id}, {"name", name}});
    if (hasAppInstalled) groupsWithApp_.append(id);
}

QList<LocalFacebook::LiveVideo> LocalFacebook::liveVideos() const {
    std::lock_guard lock(mutex_);
    return videos_.values();
}

void LocalFacebook::postComment(const QString& objectID, const QString& author, const QString& text) {
    std::lock_guard lock(mutex_);
    const QString path = '/' + objectID + "/live_comments";
    push(path,
         Map{{"id", QString(objectID + '_' + QString::number(events_[path].size()))},
             {"message", text},
             {"created_time", QDateTime::currentDateTimeUtc().toString(u"yyyy-MM-dd'T'HH:mm:ss'+0000'")},
             {"from", Map{{"name", author}, {"picture", Map{{"data", Map{{"url", server.url("/picture.png")}}}}}}}});
}

void LocalFacebook::setReactions(const QString& objectID, const QMap<QString, int>& counts) {
    std::lock_guard lock(mutex_);
    reactions_.insert(objectID, counts);
    List stream;
    for (const auto& [type, count] : counts.asKeyValueRange()) stream.append(Map{{"key", type}, {"value", count}});
    push('/' + objectID + "/live_reactions", Map{{"reaction_stream", stream}});
}

void LocalFacebook::push(const QString& path, const QVariant& data) {
    QByteArrayList& events = events_[path];
    events.append(chunk("id: " + QByteArray::number(events.size() + 1) + "\ndata: " + *writeJson(data) + "\n\n"));
    for (LocalServer::Client* follower : followers_.keys(path)) follower->write(events.last());
}

int LocalFacebook::followers(const QString& objectID) const {
    std::lock_guard lock(mutex_);
    return int(
        std::ranges::count_if(followers_, [&](const QString& path) { return path.section('/', 1, 1) == objectID; }));
}

void LocalFacebook::dropFollowers() {
    std::lock_guard lock(mutex_);
    for (LocalServer::Client* follower : followers_.keys()) follower->write("no chunk\r\n");
    followers_.clear();
}

LocalProvider::Reply LocalFacebook::follow(const Request& request) {
    return {.speak = [this, request](LocalServer::Client& client) {
        std::unique_lock lock(mutex_);
        client.write("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nTransfer-Encoding: chunked\r\n\r\n" +
                     chunk("retry: 100\n\n"));
        if (request.headers.contains("last-event-id"))
            client.write(events_[request.path].mid(request.headers.value("last-event-id").toInt()).join());
        followers_.insert(&client, request.path);
        lock.unlock();
        client.waitForEnd();
        lock.lock();
        followers_.remove(&client);
    }};
}

LocalProvider::Reply LocalFacebook::refusal(int code, const QString& message) {
    return Reply::json(Map{{"error", Map{{"code", code}, {"message", message}}}}, 400);
}

QVariantMap LocalFacebook::videosOf(const QString& ownerID) const {
    List data;
    for (const LiveVideo& video : videos_)
        if (video.ownerID == ownerID && video.status != u"VOD")
            data.append(Map{{"id", video.id},
                            {"title", video.title},
                            {"description", video.description},
                            {"broadcast_start_time", "2030-01-01T18:00:00+0000"}});
    return {{"data", data}};
}

QVariantMap LocalFacebook::pagesFrom(int first, const QString& token) const {
    if (first >= pages_.size()) return {{"data", List()}};
    const Page page = pages_.values().at(first);
    Map list{{"data", List{Map{{"id", page.id},
                               {"name", page.name},
                               {"access_token", page.accessToken},
                               {"live_videos", videosOf(page.id)}}}}};
    const QString next =
        server.url("/v8.0/me/accounts?" + joinQuery({{"after", QString::number(first + 1)}, {"access_token", token}}));
    if (first + 1 < pages_.size()) list.insert("paging", Map{{"next", next}});
    return list;
}

QVariantMap LocalFacebook::objectNamed(const QString& id) const {
    Map object{{"id", id},
               {"metadata", Map{{"type", pages_.contains(id)    ? "page"
                                         : videos_.contains(id) ? "video"
                                                                : "post"}}}};
    if (pages_.contains(id)) object.insert("fan_count", pages_[id].likes);
    if (const auto video = videos_.find(id); video != videos_.end())
        object.insert({{"status", video->status},
                       {"live_status", video->status},
                       {"live_views", video->viewers},
                       {"seconds_left", video->secondsLeft}});
    const auto counts = reactions_.value(id);
    for (const auto& [type, count] : counts.asKeyValueRange())
        object.insert(type, Map{{"summary", Map{{"total_count", count}}}});
    return object;
}

LocalProvider::Reply LocalFacebook::answerBatch(const Request& request) const {
    const QMap<QString, Map> bodies{{"me", {{"id", server.user().id}, {"name", server.user().name}}},
                                    {"me/groups", {{"data", groups_}}},
                                    {"me/events", {{"data", List()}}},
                                    {"me/accounts", pagesFrom(0, request.token)}};
    List answers;
    for (const QVariant& each : readJson(request.fields.value("batch").toUtf8()).valueOr({}).toList()) {
        const QString path = each.toMap().value("relative_url").toString().section('?', 0, 0);
        answers.append(Map{{"code", 200}, {"body", QString::fromUtf8(*writeJson(bodies.value(path)))}});
    }
    return Reply::json(answers);
}

LocalProvider::Reply LocalFacebook::createLiveVideo(const Request& request) {
    const QString owner = pathPart(request, 1), id = QString::number(9000 + createdVideos_ + 1);
    if (pages_.contains(owner) && request.token != pages_[owner].accessToken)
        return refusal(200, "The page's token is needed.");
    ++createdVideos_;
    videos_.insert(id, {id, owner, request.fields.value("title"), request.fields.value("description")});
    return Reply::json(Map{{"id", id},
                           {"stream_url", QString(ingestUrl() + '/' + keyOf(id))},
                           {"permalink_url", QString('/' + owner + "/videos/" + id)}});
}

void LocalFacebook::addPaths() {
    on("GET", "/v8.0/*", [this](const Request& request) {
        const QString id = pathPart(request, 0);
        const auto owner = pages_.constFind(videos_.value(id).ownerID);
        const bool isForOwner = request.fields.value("fields").contains("seconds_left");
        if (isForOwner && owner != pages_.constEnd() && request.token != owner->accessToken)
            return refusal(190, "User Access Token Is Not Supported");
        return Reply::json(objectNamed(id));
    });
    on("GET", "/v8.0/me", [this](const Request& request) {
        const auto [id, name, email] = server.user();
        return Reply::json(
            Map{{"id", id}, {"name", name}, {"live_videos", videosOf(id)}, {"accounts", pagesFrom(0, request.token)}});
    });
    on("GET", "/v8.0/me/accounts", [this](const Request& request) {
        return Reply::json(pagesFrom(request.fields.value("after").toInt(), request.token));
    });
    on("GET", "/v8.0/*/polls", [](const Request&) { return Reply::json(Map{{"data", List()}}); });
    on("GET", "/*/live_comments", [this](const Request& request) { return follow(request); });
    on("GET", "/*/live_reactions", [this](const Request& request) { return follow(request); });
    addStreamingPaths();
}

void LocalFacebook::addStreamingPaths() {
    on("POST", "/v8.0/*", [this](const Request& request) {
        const auto video = videos_.find(pathPart(request, 0));
        if (video == videos_.end() || request.fields.value("end_live_video") != u"true")
            return refusal(100, "Unsupported post request.");
        video->status = "VOD";
        ++video->ends;
        return Reply::json(Map{{"id", video->id}});
    });
    on("POST", "/v8.0/me", [this](const Request& request) { return answerBatch(request); });
    on("POST", "/v8.0/*/live_videos", [this](const Request& request) { return createLiveVideo(request); });
    // Asked with the application's token, not a user's.
    server.on("GET", "/v8.0/*/app_installed_groups", [this](const Request& request) {
        if (request.token != server.clientID + '|' + server.clientSecret) return refusalOfToken();
        const QString group = request.fields.value("group_id");
        std::lock_guard lock(mutex_);
        return Reply::json(Map{{"data", groupsWithApp_.contains(group) ? List{Map{{"id", group}}} : List()}});
    });
}

} // namespace vela::testing
