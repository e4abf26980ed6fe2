#include "app/launch/QuitSignals.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QSocketNotifier>
#include <csignal>
#include <cstdio>
#include <sys/eventfd.h>
#include <unistd.h>

namespace vela {

namespace {

int requests = -1;

constexpr uint64_t fromTerminal = 1, fromSystem = uint64_t(1) << 32; // their numbers are added up
constexpr std::chrono::seconds longestThought(10);                   // between the first key and one that ends the show

// May only call what is safe inside a signal handler.
void note(int signal) {
    const uint64_t request = signal == SIGINT ? fromTerminal : fromSystem;
    [[maybe_unused]] const auto written = write(requests, &request, sizeof request);
}

void listenFor(int signal) {
    struct sigaction action {};
    action.sa_handler = note;
    action.sa_flags = int(SA_RESETHAND) | SA_RESTART;
    sigaction(signal, &action, nullptr);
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
            listenFor(SIGINT);
            std::fputs("velaCast is on air. Press Ctrl+C again to end the show.\n", stderr);
            return;
        }
        notifier->setEnabled(false);
        quit();
    };
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, answer);
    for (const int signal : {SIGTERM, SIGINT}) listenFor(signal);
}

} // namespace vela
