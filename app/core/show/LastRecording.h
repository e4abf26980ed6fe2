#pragma once

#include "platform/object/Object.h"

#include <QUrl>

namespace vela {

// The user default with the paths of finished recordings, newest first.
inline const QString RecentRecordingsKey = QStringLiteral("HYRecentRecordings");

// Finds the newest recording that any show has finished and whose file is still there, also after a restart, and hands
// it over in a later turn of the main thread. Nothing happens when there is none or the observer has gone.
void findLastRecording(const Weak<Object>& observer, std::function<void(const QUrl&)> found);

// Tells which recording people mean by the last one, however long each takes to close its file: the one that was
// stopped last and, of several that were stopped together, that of the program.
class LastRecording {
public:
    // With what HYFileWriterOutputDestinationDidStopNotification tells. Whether that recording is the last one now.
    bool isNow(const QVariantMap& told);

private:
    double stopped_ = -INFINITY;
    bool isProgram_ = false;
};

} // namespace vela
