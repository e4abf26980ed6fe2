#include "composition/CompositionLog.h"

#include <QSet>
#include <mutex>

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

} // namespace vela
