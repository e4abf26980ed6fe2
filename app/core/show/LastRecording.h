#pragma once

#include "platform/object/Object.h"

#include <QUrl>

namespace vela {

// The user default with the paths of finished recordings, newest first.
inline const QString RecentRecordingsKey = QStringLiteral("HYRecentRecordings");

// Finds the newest recording that any show has finished and whose file is still there, also after a restart, and hands
// it over in a later turn of the main thread. Nothing happens when there is none or the observer has gone.
void findLastRecording(const Weak<Object>& observer, std::function<void(const QUrl&)> found);

} // namespace vela
