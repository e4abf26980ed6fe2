#include "libs/social/boxcast/NMBoxCastRecords.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Values.h"

namespace vela {

QDateTime NMBoxCastDateFormatter::dateFromString(const QString& text) {
    return utcDateFromString(text, "Z");
}

QString NMBoxCastDateFormatter::stringFromDate(const QDateTime& date) {
    return stringFromUtcDate(date, "Z");
}

Ref<NMBoxCastBroadcast> NMBoxCastBroadcast::parse(const QVariant& json) {
    if (!hasTexts(json, {"channel_id", "id", "name", "description", "preview", "viewer_url", "timeframe"}))
        return nullptr;
    const auto text = [&](const char* key) { return textAt(json, {key}); };
    const QDateTime start = NMBoxCastDateFormatter::dateFromString(text("starts_at"));
    const QDateTime stop = NMBoxCastDateFormatter::dateFromString(text("stops_at"));
    if (!start.isValid() || !stop.isValid() || text("timeframe") == u"past") return nullptr;
    return make<NMBoxCastBroadcast>(NMBoxCastBroadcastFields{text("id"), text("name"), text("description"),
                                                             urlOf(text("preview")), urlOf(text("viewer_url")), start,
                                                             stop, text("channel_id"), text("account_id")});
}

bool NMBoxCastBroadcast::parseDetails(const QVariant& json) {
    const QUrl url = urlOf(memberAt(json, {"rtmp_ingestion_url"}));
    if (!url.isEmpty()) rtmpURL = url;
    return !url.isEmpty();
}

Ref<NMBoxCastChannel> NMBoxCastChannel::parse(const QVariant& json) {
    if (!hasTexts(json, {"id", "name"})) return nullptr;
    const QVariant price = memberAt(json, {"ticket_price"});
    return make<NMBoxCastChannel>(
        NMBoxCastChannelFields{textAt(json, {"id"}), textAt(json, {"name"}), booleanOf(memberAt(json, {"is_ticketed"})),
                               isNumber(price) ? price : QVariant(), textAt(json, {"free_variant"})});
}

} // namespace vela
