#include "libs/social/screen9/NMScreen9Records.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Values.h"

namespace vela {

QDateTime NMScreen9DateFormatter::dateFromString(const QString& text) {
    return utcDateFromString(text, "");
}

QString NMScreen9DateFormatter::stringFromDate(const QDateTime& date) {
    return stringFromUtcDate(date, "");
}

std::optional<NMScreen9Event> NMScreen9Event::parse(const QVariant& json) {
    const auto active = booleanOf(memberAt(json, {"active"}));
    if (!active || !hasTexts(json, {"channel", "media"})) return std::nullopt;
    const auto date = [&](const char* key) { return NMScreen9DateFormatter::dateFromString(textAt(json, {key})); };
    const NMScreen9Event event{*active,           textAt(json, {"channel"}), textAt(json, {"media"}),
                               date("startdate"), date("enddate"),           date("previewdate")};
    if (!event.startDate.isValid() || !event.endDate.isValid() || !event.previewDate.isValid()) return std::nullopt;
    return event;
}

Ref<NMScreen9LiveChannel> NMScreen9LiveChannel::parse(const QVariant& json) {
    const qsizetype type = QStringList{"push", "pull", "external"}.indexOf(textAt(json, {"livetype"}));
    const QString stream = textAt(json, {"push", "ingeststream"});
    const auto urls = stringListValue(memberAt(json, {"push", "ingesturls"}));
    if (!hasTexts(json, {"id", "name"}) || type < 0 || stream.isNull() || !urls) return nullptr;
    return make<NMScreen9LiveChannel>(NMScreen9LiveChannelFields{textAt(json, {"id"}), textAt(json, {"name"}),
                                                                 NMScreen9LiveChannelType(type), stream, *urls});
}

} // namespace vela
