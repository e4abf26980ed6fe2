#include "libs/social/youtube/NMYoutubeLiveBroadcast.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Values.h"

namespace vela {

NMYoutubeLiveBroadcast::NMYoutubeLiveBroadcast(Fields fields, const QString& status)
    : Fields(std::move(fields)), status(this, "status", status) {}

auto NMYoutubeLiveBroadcast::fieldsAndStatusOf(const QVariant& item) -> std::optional<std::pair<Fields, QString>> {
    const QString id = textAt(item, {"id"}), status = textAt(item, {"status", "lifeCycleStatus"});
    if (id.isNull() || status.isNull() || !mapValue(memberAt(item, {"contentDetails"}))) return std::nullopt;
    const QString privacy = textAt(item, {"status", "privacyStatus"});
    const auto snippet = [&](const char* key) { return textAt(item, {"snippet", key}); };
    return std::pair(Fields{id, snippet("title"), snippet("description"), snippet("scheduledStartTime"),
                            textAt(item, {"contentDetails", "boundStreamId"}), snippet("liveChatId"),
                            boolValue(memberAt(item, {"snippet", "isDefaultBroadcast"})).value_or(false), // obsolete
                            boolValue(memberAt(item, {"status", "madeForKids"})),
                            boolValue(memberAt(item, {"contentDetails", "enableAutoStart"})) == false,
                            boolValue(memberAt(item, {"contentDetails", "enableAutoStop"})) == true,
                            privacy.isNull() || privacy == u"public"},
                     status);
}

bool NMYoutubeLiveBroadcast::update(const QVariant& item) {
    const auto read = fieldsAndStatusOf(item);
    if (!read || read->first.id != id) return false;
    static_cast<Fields&>(*this) = read->first;
    updateStatus(read->second);
    return true;
}

void NMYoutubeLiveBroadcast::updateStatus(const QString& newStatus) {
    static const QStringList known{"complete", "created", "live",         "liveStarting",
                                   "ready",    "revoked", "testStarting", "testing"};
    if (known.contains(newStatus)) status = newStatus;
}

QString NMYoutubeLiveBroadcast::description() const {
    const auto word = [](bool flag) { return QString(flag ? "true" : "false"); };
    const std::pair<const char*, QString> values[] = {
        {"id", id},
        {"title", title},
        {"broadcastDescription", broadcastDescription},
        {"boundStreamID", boundStreamID},
        {"status", status()},
        {"liveChatID", liveChatID},
        {"isDefaultBroadcast", word(isDefaultBroadcast)},
        {"scheduledStartTime", scheduledStartTime},
        {"isValid", word(isValid)},
        {"isMadeForKids", isMadeForKids ? QString::number(int(*isMadeForKids)) : QString()}};
    QStringList lines;
    for (const auto& [name, value] : values) lines.append(QString(name) + " = " + (value.isNull() ? "nil" : value));
    return "<NMYoutubeLiveBroadcast:\n\t" + lines.join(",\n\t") + "\n>";
}

} // namespace vela
