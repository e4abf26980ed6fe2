#include "platform/composition/CompositionLog.h"

#include "platform/threads/Queue.h"

#include <QSet>
#include <mutex>
#include <syslog.h>

namespace vela {

void logComposition(const QString& text) {
    static std::mutex mutex;
    static QSet<QString> written;
    {
        std::lock_guard lock(mutex);
        if (written.size() >= 10'000 || written.contains(text)) return;
        written.insert(text);
    }
    velaLog(LogCompositions, 1, text);
}

void logToSystem(const QString& text) {
    static const Queue queue(QStringLiteral("com.nemba.velacast.systemlog"), Queue::Serial, Queue::Quality::Background);
    static std::atomic<int> waiting{0};
    if (waiting.fetch_add(1) >= 100) {
        --waiting;
        return;
    }
    queue.async([text] {
        syslog(LOG_USER | LOG_DEBUG, "%s", text.toUtf8().constData());
        --waiting;
    });
}

} // namespace vela
