#include "libs/social/testplatforms/LocalBoxCast.h"

namespace vela::testing {

void LocalBoxCast::addChannel(const QString& id, const QString& name) {
    std::lock_guard lock(mutex_);
    channels_.append(Map{{"id", id}, {"name", name}});
}

void LocalBoxCast::setBroadcast(const Broadcast& broadcast) {
    std::lock_guard lock(mutex_);
    broadcasts_.insert(broadcast.id, broadcast);
}

LocalProvider::Reply LocalBoxCast::pageOf(const List& all, const Request& request) {
    constexpr int perPage = 2;
    const int page = request.fields.value("p").toInt();
    const QByteArray next =
        (page + 1) * perPage < all.size() ? R"(,"next":)" + QByteArray::number(page + 1) : QByteArray();
    Reply reply = Reply::json(all.mid(page * perPage, perPage));
    reply.headers.append(R"(X-Pagination: {"total":)" + QByteArray::number(all.size()) + next + '}');
    return reply;
}

QVariantList LocalBoxCast::broadcastsOf(const std::optional<QString>& channelId) const {
    List found;
    for (const Broadcast& each : broadcasts_)
        if (!channelId || each.channelId == channelId)
            found.append(Map{{"id", each.id},
                             {"name", each.name},
                             {"channel_id", each.channelId},
                             {"description", ""},
                             {"preview", ""},
                             {"viewer_url", server.url("/view/" + each.id)},
                             {"timeframe", "future"},
                             {"starts_at", "2030-12-30T18:00:00Z"},
                             {"stops_at", "2030-12-30T19:00:00Z"}});
    return found;
}

void LocalBoxCast::addPaths() {
    on("GET", "/account/channels", [this](const Request& request) { return pageOf(channels_, request); });
    on("GET", "/account/broadcasts", [this](const Request& request) { return pageOf(broadcastsOf({}), request); });
    on("GET", "/channels/*/broadcasts",
       [this](const Request& request) { return pageOf(broadcastsOf(pathPart(request, 1)), request); });
    on("GET", "/broadcasts/*", [this](const Request& request) {
        const QString id = pathPart(request, 0);
        if (!broadcasts_.contains(id)) return Reply::json(Map{{"error", "not_found"}}, 404);
        Map details{{"id", id}};
        if (broadcasts_[id].hasIngestUrl) details.insert("rtmp_ingestion_url", QString(ingestUrl() + '/' + keyOf(id)));
        return Reply::json(details);
    });
}

} // namespace vela::testing
