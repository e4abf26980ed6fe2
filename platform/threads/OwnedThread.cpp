#include "platform/threads/OwnedThread.h"

#include "platform/threads/Guard.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

namespace vela {

namespace {
thread_local const OwnedThread* current = nullptr;
}

OwnedThread::~OwnedThread() {
    if (isCurrent())
        thread_.detach();
    else
        join();
}

bool OwnedThread::start(const QString& name, Block body) {
    join();
    std::lock_guard lock(joining_);
    try {
        thread_ = startThread([this, name, body = std::move(body)]() mutable {
            current = this;
            nameThread(name.toUtf8());
            runGuarded(body, name);
            body = {}; // may be the last to hold this
        });
        return true;
    } catch (const std::system_error& error) {
        logMessage(QStringLiteral("No thread for %1: %2").arg(name, error.what()));
        return false;
    }
}

void OwnedThread::join() {
    if (isCurrent()) return;
    std::lock_guard lock(joining_);
    if (thread_.joinable()) thread_.join();
}

bool OwnedThread::isCurrent() const {
    return current == this;
}

} // namespace vela
