#pragma once

#include "platform/object/Property.h"

#include <QDateTime>
#include <QUrl>

// What BoxCast tells of broadcasts and channels. Absent texts are null, absent addresses empty.

namespace vela {

// "yyyy-MM-dd'T'HH:mm:ss'Z'" in UTC, and nothing else.
namespace NMBoxCastDateFormatter {
QDateTime dateFromString(const QString& text);
QString stringFromDate(const QDateTime& date);
} // namespace NMBoxCastDateFormatter

struct NMBoxCastBroadcastFields {
    QString id, name, broadcastDescription;
    QUrl thumbnailURL, viewerURL;
    QDateTime startDate, stopDate;
    QString channelId, accountId;
};

// The fields are not changed once it is handed out.
class NMBoxCastBroadcast : public Object, public NMBoxCastBroadcastFields {
public:
    explicit NMBoxCastBroadcast(NMBoxCastBroadcastFields fields) : NMBoxCastBroadcastFields(std::move(fields)) {}
    // Null for an entry that lacks something, and for a broadcast that is over.
    static Ref<NMBoxCastBroadcast> parse(const QVariant& json);

    // Holds the stream key: never log it.
    Property<QUrl> rtmpURL{this, "rtmpURL"};
    bool isRTMPUrlValid() const { return !rtmpURL().isEmpty(); }
    // Takes `rtmpURL` from the details; false, and nothing changes, when they have none.
    bool parseDetails(const QVariant& json);

    bool isEqual(const NMBoxCastBroadcast& other) const { return id == other.id && channelId == other.channelId; }
};

struct NMBoxCastChannelFields {
    QString id, name;
    std::optional<bool> isTicketed;
    QVariant ticketPrice; // whole or not, as it came
    QString freeVariant;
};

class NMBoxCastChannel : public Object, public NMBoxCastChannelFields {
public:
    explicit NMBoxCastChannel(NMBoxCastChannelFields fields) : NMBoxCastChannelFields(std::move(fields)) {}
    // Null without an id and a name.
    static Ref<NMBoxCastChannel> parse(const QVariant& json);

    ListProperty<Ref<NMBoxCastBroadcast>> broadcasts{this, "broadcasts"};
};

} // namespace vela
