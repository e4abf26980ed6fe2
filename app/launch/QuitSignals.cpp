#include "app/launch/QuitSignals.h"

#include <QCoreApplication>
#include <QSocketNotifier>
#include <csignal>
#include <sys/eventfd.h>
#include <unistd.h>

namespace vela {

namespace {

int requests = -1;

// May only call what is safe inside a signal handler.
void note(int) {
    const uint64_t one = 1;
    [[maybe_unused]] const auto written = write(requests, &one, sizeof one);
}

} // namespace

void handleQuitSignals(std::function<void()> quit) {
    std::signal(SIGHUP, SIG_IGN); // also for the processes that are started from now on
    requests = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (requests < 0) return; // then the system ends the process as usual
    auto* notifier = new QSocketNotifier(requests, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [notifier, quit = std::move(quit)] {
        notifier->setEnabled(false);
        quit();
    });
    struct sigaction action {};
    action.sa_handler = note;
    action.sa_flags = int(SA_RESETHAND) | SA_RESTART;
    for (int signal : {SIGTERM, SIGINT}) sigaction(signal, &action, nullptr);
}

} // namespace vela
