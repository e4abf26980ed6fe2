#include "libs/social/testplatforms/LocalScreen9.h"

namespace vela::testing {

void LocalScreen9::addChannel(const QString& id, const QString& name) {
    std::lock_guard lock(mutex_);
    channels_.append({id, name});
}

void LocalScreen9::addEvent(const QString& channelID, const QString& start) {
    std::lock_guard lock(mutex_);
    events_.append(Map{{"active", true},
                       {"channel", QString("/live/channels/" + channelID)},
                       {"media", "/videos/x"},
                       {"startdate", start},
                       {"enddate", start},
                       {"previewdate", start}});
}

void LocalScreen9::addPaths() {
    on("GET", "/*/live/events", [this](const Request&) { return Reply::json(Map{{"items", events_}}); });
    on("GET", "/*/live/channels/", [this](const Request&) {
        List items;
        for (const auto& [id, name] : std::as_const(channels_))
            items.append(Map{{"id", id},
                             {"name", name},
                             {"livetype", "push"},
                             {"push", Map{{"ingeststream", keyOf(id)}, {"ingesturls", List{ingestUrl()}}}}});
        return Reply::json(Map{{"items", items}});
    });
}

} // namespace vela::testing
