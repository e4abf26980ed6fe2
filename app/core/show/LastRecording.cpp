#include "app/core/show/LastRecording.h"

#include "app/core/show/RecordingNotification.h"
#include "platform/data/FileLooks.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/HostClock.h"

namespace vela {

// A recording on a drive that does not answer counts, too: an older recording is not the one that is meant.
void findLastRecording(const Weak<Object>& observer, std::function<void(const QUrl&)> found) {
    Queue::global().async([=] {
        const QStringList paths = UserDefaults::standard().value(RecentRecordingsKey).toStringList();
        const auto newest = std::ranges::find_if(
            paths, [](const QString& path) { return presenceOfFile(path, playingPatience) != FilePresence::Missing; });
        if (newest == paths.end()) return;
        Queue::main().async([=, url = QUrl::fromLocalFile(*newest)] {
            if (const auto listener = observer.lock()) found(url);
        });
    });
}

bool LastRecording::isNow(const QVariantMap& told) {
    constexpr double together = 2; // s
    const double stopped = told.value(RecordingStopTimeKey, hostSeconds()).toDouble();
    const bool isProgram = told.value(RecordingIsProgramKey).toBool();
    const bool isOlder = stopped < stopped_ - together, isTogether = std::abs(stopped - stopped_) <= together;
    if (isOlder || (isTogether && isProgram_ && !isProgram)) return false;
    stopped_ = stopped;
    isProgram_ = isProgram;
    return true;
}

} // namespace vela
