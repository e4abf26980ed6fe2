#include "platform/threads/ThreadChecks.h"

#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QStringList>
#include <cstdlib>
#include <mutex>

namespace vela {

namespace {

thread_local int standIns = 0;

[[gnu::cold]] void complain(const char* promise, const std::source_location& place) {
    static std::mutex mutex;
    static auto& told = *new QStringList;
    const QString text = QStringLiteral("%1 (%2:%3) wants %4")
                             .arg(place.function_name(), place.file_name())
                             .arg(place.line())
                             .arg(promise);
    std::lock_guard lock(mutex);
    if (told.contains(text)) return;
    told += text;
    velaLog(LogGeneral, 1, text);
    if (qEnvironmentVariableIsSet("VELA_END_AT_BROKEN_PROMISE")) std::abort();
}

} // namespace

void requirePromise(bool isKept, const char* promise, std::source_location place) {
    if (!isKept) [[unlikely]]
        complain(promise, place);
}

void requireMainThread(std::source_location place) {
    requirePromise(isMainThread() || standIns > 0, "the main thread", place);
}

void requireCurrent(const Queue& queue, std::source_location place) {
    requirePromise(queue.isCurrent(), "its own queue", place);
}

MainThreadStandIn::MainThreadStandIn() {
    ++standIns;
}
MainThreadStandIn::~MainThreadStandIn() {
    --standIns;
}

} // namespace vela
