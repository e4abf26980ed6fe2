#include "app/core/show/LastRecording.h"

#include "platform/data/FileLooks.h"
#include "platform/data/UserDefaults.h"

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

} // namespace vela
