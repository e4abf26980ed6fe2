#include "platform/threads/ThisThread.h"

#include "platform/threads/Log.h"
#include "platform/threads/RealtimeKit.h"

#include <cstring>
#include <mutex>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace vela {

namespace {
thread_local bool urgent = false;
}

void nameThread(const char* name) {
    constexpr size_t longest = 15; // that the system keeps: of "velaCast:…:RenderingThread" rather the end
    const char* const end = strlen(name) > longest ? strrchr(name, ':') : nullptr;
    prctl(PR_SET_NAME, end ? end + 1 : name);
}

void setThreadUrgent(bool isUrgent) {
    urgent = isUrgent;
}

bool isThreadUrgent() {
    return urgent;
}

bool makeThreadRealtime(RealtimeWork work) {
    setThreadUrgent(true);
    const sched_param parameters{.sched_priority = int(work)};
    // Threads that this one starts run normally.
    if (sched_setscheduler(0, SCHED_RR | SCHED_RESET_ON_FORK, &parameters) == 0) return true;
    const int error = errno;
    askForHighPriority(gettid(), work);
    static std::once_flag once;
    std::call_once(once, [&] {
        logMessage(QStringLiteral("set_realtime() failed with error %1 (%2)")
                       .arg(error)
                       .arg(QString::fromLocal8Bit(strerror(error))));
    });
    return false;
}

void endThreadRealtime() {
    setThreadUrgent(false);
    giveUpHighPriority(gettid());
    const sched_param none{};
    sched_setscheduler(0, SCHED_OTHER | SCHED_RESET_ON_FORK, &none);
    if (getpriority(PRIO_PROCESS, id_t(gettid())) < 0) setpriority(PRIO_PROCESS, id_t(gettid()), 0);
}

} // namespace vela
