#pragma once

#include "platform/object/Object.h"

#include <QUrl>

namespace vela {

// A broadcast that Periscope has created. For one thread at a time.
class NMPeriscopeBroadcast : public Object {
public:
    NMPeriscopeBroadcast(QString id, QString name, QString state, const QString& shareUrl, const QString& rtmpUrl,
                         QString streamKey);
    // From the answer to the creation; null when it lacks something.
    static Ref<NMPeriscopeBroadcast> parse(const QVariant& json);

    bool isEqual(const NMPeriscopeBroadcast& other) const { return id == other.id; }

    const QString id, streamKey;
    QString name, state;
    QUrl rtmpURL, broadcastServerURL; // where it is streamed to, and watched; empty when the text was no address

    // The holder's to set.
    bool shouldStartNotBeTweeted = false, is360 = false, isLowLatency = false, enableSuperHearts = false;
    QString locale, region;
};

} // namespace vela
