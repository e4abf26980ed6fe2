#include "platform/threads/RealtimeKit.h"

#include "platform/threads/Log.h"
#include "platform/threads/Processors.h"

#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <algorithm>
#include <climits>
#include <csignal>
#include <map>
#include <mutex>
#include <optional>
#include <sys/resource.h>
#include <unistd.h>

namespace vela {

namespace {

// The service has 25 places, and takes as many requests in 20 s. Some seven are the sound server's and the desktop's.
constexpr int HelperPlaces = 7, PlacesForHelpersAndGuests = 10;

bool isRunning(pid_t thread) {
    return tgkill(getpid(), thread, 0) == 0;
}

int priorityOf(pid_t thread) {
    return getpriority(PRIO_PROCESS, id_t(thread));
}

// The threads that are to be favoured.
class Wishes {
public:
    struct Wish {
        RealtimeWork work;
        bool hasGuestPlace = false;
        std::optional<int> granted = {}; // the priority; none while it is asked for
    };

    void add(pid_t thread, RealtimeWork work) {
        std::lock_guard lock(mutex_);
        std::erase_if(threads_, [](const auto& one) { return !isRunning(one.first); });
        threads_.try_emplace(thread, Wish{work});
    }
    void remove(pid_t thread) {
        std::lock_guard lock(mutex_);
        threads_.erase(thread);
    }
    bool contains(pid_t thread) {
        std::lock_guard lock(mutex_);
        return threads_.contains(thread) && isRunning(thread);
    }
    bool takeGuestPlace(pid_t thread) {
        static const int places = PlacesForHelpersAndGuests - std::min(processorCount() - 1, HelperPlaces);
        std::lock_guard lock(mutex_);
        const auto wish = threads_.find(thread);
        if (wish == threads_.end()) return false;
        const auto isTaken = [](const auto& one) { return one.second.hasGuestPlace && isRunning(one.first); };
        bool& hasPlace = wish->second.hasGuestPlace;
        return hasPlace = hasPlace || std::ranges::count_if(threads_, isTaken) < places;
    }
    void noteGrant(pid_t thread) {
        std::lock_guard lock(mutex_);
        if (const auto wish = threads_.find(thread); wish != threads_.end()) wish->second.granted = priorityOf(thread);
    }
    // Those that have lost again what they were granted. They count as refused from then on.
    std::map<pid_t, RealtimeWork> takeLosers() {
        std::lock_guard lock(mutex_);
        std::map<pid_t, RealtimeWork> losers;
        for (auto& [thread, wish] : threads_) {
            if (!wish.granted || !isRunning(thread) || priorityOf(thread) == *wish.granted) continue;
            wish.granted.reset();
            losers.emplace(thread, wish.work);
        }
        return losers;
    }

private:
    std::mutex mutex_;
    std::map<pid_t, Wish> threads_;
};

Wishes& wishes() {
    static auto& wishes = *new Wishes;
    return wishes;
}

void ask(pid_t thread, RealtimeWork work, Seconds patience) {
    const auto askLater = [=] {
        Queue::global().after(patience, [=] {
            if (wishes().contains(thread)) ask(thread, work, patience);
        });
    };
    if (work == RealtimeWork::Guests && !wishes().takeGuestPlace(thread)) return askLater();
    Queue::global().async([=] {
        // Not MakeThreadRealtime: that has the whole process killed when one of its threads computes for 0.2 s.
        const QString service = "org.freedesktop.RealtimeKit1";
        auto request =
            QDBusMessage::createMethodCall(service, "/org/freedesktop/RealtimeKit1", service, "MakeThreadHighPriority");
        request << quint64(thread) << -11;
        const QDBusMessage answer = QDBusConnection::systemBus().call(request);
        if (!wishes().contains(thread)) setpriority(PRIO_PROCESS, id_t(thread), 0); // it does something else by now
        if (answer.type() != QDBusMessage::ErrorMessage) return wishes().noteGrant(thread);
        velaLog(LogMiscellaneous, 2, QStringLiteral("No higher priority for a thread: %1").arg(answer.errorMessage()));
        if (QDBusError(answer).type() == QDBusError::AccessDenied) askLater();
    });
}

// After the machine has slept, or was too busy for the service itself, that takes back what it has given to anybody. It
// tells nobody, and refuses all for some minutes.
void askForLosersAgain(Seconds patience) {
    Queue::global().after(patience, [=] {
        for (const auto& [thread, work] : wishes().takeLosers()) ask(thread, work, patience);
        askForLosersAgain(patience);
    });
}

} // namespace

int helperPlaces() {
    rlimit own{};
    const bool needsNoService = geteuid() == 0 || (getrlimit(RLIMIT_RTPRIO, &own) == 0 && own.rlim_cur > 0);
    return needsNoService ? INT_MAX : HelperPlaces;
}

void askForHighPriority(pid_t thread, RealtimeWork work, Seconds patience) {
    if (work == RealtimeWork::Calls) return;
    static std::once_flag once;
    std::call_once(once, askForLosersAgain, patience);
    wishes().add(thread, work);
    ask(thread, work, patience);
}

void giveUpHighPriority(pid_t thread) {
    wishes().remove(thread);
}

} // namespace vela
