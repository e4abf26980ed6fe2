#include "libs/social/testplatforms/LocalPeriscope.h"

namespace vela::testing {

static QVariantMap resourceOf(const LocalPeriscope::Broadcast& broadcast) {
    return {{"id", broadcast.id}, {"title", broadcast.title}, {"state", broadcast.state}};
}

QList<LocalPeriscope::Broadcast> LocalPeriscope::broadcasts() const {
    std::lock_guard lock(mutex_);
    return broadcasts_;
}

void LocalPeriscope::onBroadcast(const QString& path, std::function<Map(Broadcast&, const Request&)> answer) {
    on("POST", path, [this, answer](const Request& request) {
        const auto found = std::ranges::find(broadcasts_, request.fields.value("broadcast_id"), &Broadcast::id);
        return found == broadcasts_.end() ? Reply::json(Map{{"error", "not_found"}}, 404)
                                          : Reply::json(answer(*found, request));
    });
}

void LocalPeriscope::addPaths() {
    on("GET", "/v1/region", [](const Request&) { return Reply::json(Map{{"region", "eu-central-1"}}); });
    on("POST", "/v1/broadcast/create", [this](const Request&) {
        const QString id = "broadcast" + QString::number(broadcasts_.size() + 1);
        broadcasts_.append({id, ""});
        return Reply::json(Map{{"broadcast", resourceOf(broadcasts_.last())},
                               {"share_url", server.url("/w/" + id)},
                               {"encoder", Map{{"stream_key", keyOf(id)}, {"rtmp_url", ingestUrl()}}}});
    });
    onBroadcast("/v1/broadcast/publish", [](Broadcast& broadcast, const Request& request) {
        broadcast.title = request.fields.value("title");
        broadcast.state = "running";
        return Map{{"broadcast", resourceOf(broadcast)}};
    });
    onBroadcast("/v1/broadcast/stop", [](Broadcast& broadcast, const Request&) {
        broadcast.state = "ended";
        ++broadcast.stops;
        return Map();
    });
}

} // namespace vela::testing
