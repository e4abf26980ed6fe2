#include "platform/threads/RealtimeKit.h"

#include "platform/threads/Log.h"
#include "platform/threads/Processors.h"

#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <algorithm>
#include <climits>
#include <csignal>
#include <mutex>
#include <set>
#include <sys/resource.h>
#include <unistd.h>

namespace vela {

namespace {

// The service has 25 places, and takes as many requests in 20 s. Some seven are the sound server's and the desktop's.
constexpr int HelperPlaces = 7, PlacesForHelpersAndCalls = 10;

bool isRunning(pid_t thread) {
    return tgkill(getpid(), thread, 0) == 0;
}

// Whether there is a place for that thread, which has it from then on until it ends.
bool takeCallPlace(pid_t thread) {
    static const int places = PlacesForHelpersAndCalls - std::min(processorCount() - 1, HelperPlaces);
    static std::mutex mutex;
    static std::set<pid_t> taken;
    std::lock_guard lock(mutex);
    std::erase_if(taken, [](pid_t one) { return !isRunning(one); });
    if (std::ssize(taken) < places) taken.insert(thread);
    return taken.contains(thread);
}

} // namespace

int helperPlaces() {
    rlimit own{};
    const bool needsNoService = geteuid() == 0 || (getrlimit(RLIMIT_RTPRIO, &own) == 0 && own.rlim_cur > 0);
    return needsNoService ? INT_MAX : HelperPlaces;
}

void askForHighPriority(pid_t thread, RealtimeWork work, Seconds patience) {
    if (work == RealtimeWork::Calls && !takeCallPlace(thread)) return;
    Queue::global().async([=] {
        // Not MakeThreadRealtime: that has the whole process killed when one of its threads computes for 0.2 s.
        const QString service = "org.freedesktop.RealtimeKit1";
        auto request =
            QDBusMessage::createMethodCall(service, "/org/freedesktop/RealtimeKit1", service, "MakeThreadHighPriority");
        request << quint64(thread) << -11;
        const QDBusMessage answer = QDBusConnection::systemBus().call(request);
        if (answer.type() != QDBusMessage::ErrorMessage) return;
        velaLog(LogMiscellaneous, 2, QStringLiteral("No higher priority for a thread: %1").arg(answer.errorMessage()));
        if (QDBusError(answer).type() != QDBusError::AccessDenied || work == RealtimeWork::Calls) return;
        Queue::global().after(patience, [=] {
            if (isRunning(thread)) askForHighPriority(thread, work, patience);
        });
    });
}

} // namespace vela
