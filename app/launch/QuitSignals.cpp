#include "app/launch/QuitSignals.h"

#include "platform/threads/HostClock.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QSocketNotifier>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <sys/eventfd.h>
#include <unistd.h>

namespace vela {

namespace {

int requests = -1;
std::atomic<bool> isAsked = false; // and it has not only been told what that would do
std::atomic<uint64_t> keyAt = 0;   // host time

constexpr uint64_t fromTerminal = 1, fromSystem = uint64_t(1) << 32; // their numbers are added up
constexpr std::chrono::seconds longestThought(10);                   // between the first key and one that ends the show
constexpr uint64_t sameKey = 500'000'000; // nanoseconds: the terminal asks all of a group, and some pass that on

// May only call what is safe inside a signal handler.
void note(int signal) {
    const bool isKey = signal == SIGINT;
    if (isKey) {
        const uint64_t now = hostTime();
        if (now - keyAt < sameKey) return;
        keyAt = now;
        if (isAsked) {
            std::signal(SIGINT, SIG_DFL);
            raise(SIGINT); // comes when this returns
            return;
        }
    }
    isAsked = true;
    const uint64_t request = isKey ? fromTerminal : fromSystem;
    [[maybe_unused]] const auto written = write(requests, &request, sizeof request);
}

} // namespace

void handleQuitSignals(std::function<void()> quit, std::function<bool()> isOnAir) {
    std::signal(SIGHUP, SIG_IGN); // also for the processes that are started from now on
    requests = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (requests < 0) return; // then the system ends the process as usual
    auto* notifier = new QSocketNotifier(requests, QSocketNotifier::Read, qApp);
    const auto answer = [notifier, quit = std::move(quit), isOnAir = std::move(isOnAir),
                         warned = QDeadlineTimer()]() mutable {
        uint64_t asked = 0;
        [[maybe_unused]] const auto size = read(requests, &asked, sizeof asked);
        if (asked < fromSystem && warned.hasExpired() && isOnAir()) {
            warned.setRemainingTime(longestThought);
            isAsked = false;
            std::fputs("velaCast is on air. Press Ctrl+C again to end the show.\n", stderr);
            return;
        }
        notifier->setEnabled(false);
        quit();
    };
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, answer);
    struct sigaction action {};
    action.sa_handler = note;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
}

} // namespace vela
