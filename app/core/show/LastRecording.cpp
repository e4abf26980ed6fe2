#include "app/core/show/LastRecording.h"

#include "platform/data/UserDefaults.h"
#include "platform/threads/Queue.h"

#include <QFileInfo>

namespace vela {

void findLastRecording(const Weak<Object>& observer, std::function<void(const QUrl&)> found) {
    Queue::global().async([=] { // a drive may not answer
        const QStringList paths = UserDefaults::standard().value(RecentRecordingsKey).toStringList();
        const auto newest = std::ranges::find_if(paths, [](const QString& path) { return QFileInfo::exists(path); });
        if (newest == paths.end()) return;
        Queue::main().async([=, url = QUrl::fromLocalFile(*newest)] {
            if (const auto listener = observer.lock()) found(url);
        });
    });
}

} // namespace vela
