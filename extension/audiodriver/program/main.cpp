#include "extension/audiodriver/VirtualAudioDriver.h"

#include <QCoreApplication>
#include <QSocketNotifier>
#include <csignal>
#include <sys/signalfd.h>
#include <unistd.h>

// Runs until it is told to end, or the last application has ended and nobody records its devices any more. An argument
// names the process that starts it for itself.
int main(int argc, char** argv) {
    sigset_t ends;
    sigemptyset(&ends);
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&ends, signal);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr); // before there are other threads
    signal(SIGPIPE, SIG_IGN);

    QCoreApplication application(argc, argv);
    const int signals = signalfd(-1, &ends, SFD_CLOEXEC);
    const QSocketNotifier notifier(signals, QSocketNotifier::Read);
    QObject::connect(&notifier, &QSocketNotifier::activated, &application, &QCoreApplication::quit);

    vela::VirtualAudioDriver driver;
    if (!driver.start(argc > 1 ? atoi(argv[1]) : 0)) return 1;
    return application.exec();
}
