#pragma once

#include "platform/object/Object.h"

#include <QDateTime>

// What Screen9 tells of live channels and their events.

namespace vela {

// "yyyy-MM-dd'T'HH:mm:ss" in UTC, and nothing else.
namespace NMScreen9DateFormatter {
QDateTime dateFromString(const QString& text);
QString stringFromDate(const QDateTime& date);
} // namespace NMScreen9DateFormatter

struct NMScreen9Event {
    bool active = false;
    QString channelPath, mediaPath;
    QDateTime startDate, endDate, previewDate;

    // Reads an event; none when it lacks something.
    static std::optional<NMScreen9Event> parse(const QVariant& json);
};

enum class NMScreen9LiveChannelType { push, pull, external };

struct NMScreen9LiveChannelFields {
    QString id, name;
    NMScreen9LiveChannelType type = NMScreen9LiveChannelType::push;
    QString ingestStream; // the stream key
    QStringList ingestUrls;
    QList<NMScreen9Event> events;
};

// The fields are not changed once it is handed out.
class NMScreen9LiveChannel : public Object, public NMScreen9LiveChannelFields {
public:
    explicit NMScreen9LiveChannel(NMScreen9LiveChannelFields fields) : NMScreen9LiveChannelFields(std::move(fields)) {}
    // Without events; null when it lacks something.
    static Ref<NMScreen9LiveChannel> parse(const QVariant& json);

    bool isEqual(const NMScreen9LiveChannel& other) const { return id == other.id && name == other.name; }
};

} // namespace vela
