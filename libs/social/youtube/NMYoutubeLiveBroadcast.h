#pragma once

#include "platform/object/Property.h"

namespace vela {

// What a broadcast is, beside its status. Absent texts are null.
struct NMYoutubeLiveBroadcastFields {
    QString id, title, broadcastDescription;
    QString scheduledStartTime; // as the API wrote it
    QString boundStreamID, liveChatID;
    bool isDefaultBroadcast = false;
    std::optional<bool> isMadeForKids;
    bool waitsForDashboard = false; // viewers see nothing until somebody presses "Go live" at YouTube
    bool endsWithStream = false;    // YouTube completes it soon after the stream has stopped
    bool isPublic = true;           // else it is for those who were given its address, at most
};

// One live broadcast of a YouTube channel. It sends nothing: its status changes only here.
class NMYoutubeLiveBroadcast : public Object, public NMYoutubeLiveBroadcastFields {
public:
    using Fields = NMYoutubeLiveBroadcastFields;
    static QStringList validStates() { return {"ready", "live", "testing"}; }

    NMYoutubeLiveBroadcast(Fields fields, const QString& status);
    // From an item of a "liveBroadcasts" answer; null when it lacks something. `T` inherits the constructor.
    template <typename T = NMYoutubeLiveBroadcast> static Ref<T> parse(const QVariant& item) {
        const auto read = fieldsAndStatusOf(item);
        return read ? make<T>(read->first, read->second) : nullptr;
    }

    Property<QString> status;
    Computed<bool> isValid{this, "isValid", {"status"}, [this] { return validStates().contains(status()); }};

    void start() { status = QStringLiteral("live"); }
    void stop() { status = QStringLiteral("complete"); }
    // Takes over all that an item of a later answer says of it. False for an item of which there is no such broadcast.
    bool update(const QVariant& item);
    // Ignores what is none of the eight states of a broadcast's life.
    void updateStatus(const QString& newStatus);

    QString description() const override;

private:
    static std::optional<std::pair<Fields, QString>> fieldsAndStatusOf(const QVariant& item);
};

} // namespace vela
