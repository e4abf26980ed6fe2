#include "libs/social/testplatforms/LocalTwitch.h"

namespace vela::testing {

void LocalTwitch::addPaths() {
    on("GET", "/helix/streams/key", [this](const Request& request) {
        const QString id = server.user().id;
        if (request.fields.value("broadcaster_id") != id) return Reply::json(Map{{"status", 400}}, 400);
        return Reply::json(Map{{"data", List{Map{{"stream_key", keyOf(id)}}}}});
    });
    on("PATCH", "/helix/channels", [this](const Request& request) {
        const bool isOwn = request.fields.value("broadcaster_id") == server.user().id;
        return isOwn && !request.fields.value("title").isEmpty() ? Reply{204} : Reply::json(Map{{"status", 400}}, 400);
    });
    on("GET", "/ingests", [this](const Request&) {
        List ingests;
        for (const QString name : {"Vienna", "Berlin", "Oslo"})
            ingests.append(Map{{"name", name},
                               {"default", name == u"Berlin"},
                               {"url_template", QString(ingestUrl() + "/{stream_key}")}});
        return Reply::json(Map{{"ingests", ingests}});
    });
}

} // namespace vela::testing
