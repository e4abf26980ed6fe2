#include "libs/foundation/NMLogSniffer.h"

#include "libs/foundation/FatalSignals.h"
#include "platform/threads/Guard.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/ThisThread.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <exception>
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

constexpr int PipeSize = 1 << 20; // bursts up to it cost their writers no waiting

std::terminate_handler previousHandler = nullptr;

} // namespace

NMLogSniffer& NMLogSniffer::sharedLogSniffer() {
    static auto& sniffer = *new NMLogSniffer;
    return sniffer;
}

NMLogSniffer::NMLogSniffer() : process_(getpid()) {
    start();
    previousHandler = std::set_terminate(NMUncaughtExceptionHandler);
    callAtFatalSignal([](int) { sharedLogSniffer().waitUntilRouted(); });
    std::atexit([] { sharedLogSniffer().finishLogging(); });
}

void NMLogSniffer::start() {
    if (fcntl(STDERR_FILENO, F_GETFD) < 0) { // closed: else the pipe could get its number
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDERR_FILENO);
        if (nowhere != STDERR_FILENO) close(nowhere);
    }
    origStdErrFD_ = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return logMessage("Failed to establish NMLogSniffer. (failed to create pipe)");
    fcntl(ends[1], F_SETPIPE_SZ, PipeSize); // may be more than the user's share; then it keeps its size
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    const bool isInPlace = dup2(ends[1], STDERR_FILENO) >= 0;
    close(ends[1]);
    if (!isInPlace) {
        close(ends[0]);
        return logMessage("Failed to establish NMLogSniffer. (invalide file descritor)");
    }
    readEnd_ = ends[0];
    try {
        std::thread([this] { run(); }).detach();
    } catch (const std::system_error& error) {
        restoreStandardError();
        logMessage(QStringLiteral("Failed to establish NMLogSniffer. (%1)").arg(error.what()));
    }
}

void NMLogSniffer::run() {
    nameThread("NMLogSniffer");
    sigset_t signals;
    sigfillset(&signals); // a terminal that went away must not end the process
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    for (;;) {
        pollfd readable{readEnd_, POLLIN, 0};
        ssize_t length = poll(&readable, 1, -1);
        if (length > 0) length = routeChunk();
        if (length == 0) return; // nobody is left who could write
        if (length < 0 && errno != EINTR && errno != EAGAIN) return restoreStandardError();
    }
}

// As read() answers: 0 at the end, -1 also when there is nothing to read now.
ssize_t NMLogSniffer::routeChunk() {
    std::lock_guard lock(routing_);
    isRouting_ = true;
    const ssize_t length = read(readEnd_, buffer_, sizeof buffer_);
    const Callback callback = callback_;
    if (length > 0 && callback) callback(*this, buffer_, size_t(length));
    isRouting_ = false;
    return length;
}

int NMLogSniffer::waitingBytes() const {
    int waiting = 0;
    ioctl(readEnd_, FIONREAD, &waiting);
    return waiting;
}

bool NMLogSniffer::isFallingBehind() const {
    return waitingBytes() > fcntl(readEnd_, F_GETPIPE_SZ) / 2;
}

// In a signal handler, whose thread may hold any lock: the work is left to our own thread, for two seconds at most.
void NMLogSniffer::waitUntilRouted() const {
    if (getpid() != process_) return;
    for (int waited = 0; waited < 2000 && (waitingBytes() > 0 || isRouting_); ++waited) poll(nullptr, 0, 1);
}

void NMLogSniffer::drain() {
    if (readEnd_ < 0 || getpid() != process_) return;
    const double end = hostSeconds() + 1;
    for (ssize_t length = 1; length > 0 || (length < 0 && errno == EINTR);) {
        if (hostSeconds() > end) return;
        length = routeChunk();
    }
}

void NMLogSniffer::finishLogging() {
    if (getpid() != process_) return;
    restoreStandardError();
    drain();
}

void NMLogSniffer::restoreStandardError() {
    dup2(origStdErrFD_, STDERR_FILENO);
}

void NMUncaughtExceptionHandler() {
    const auto [text, callStack] = describeCurrentException();
    const bool isMain = isMainThread();
    logMessage(QStringLiteral("Terminating due to uncaught exception%1:\n\n%2\n\n%3\n\n")
                   .arg(isMain ? "" : " on background thread", text, callStack.join('\n')));
    NMLogSniffer::sharedLogSniffer().finishLogging();
    if (isMain && previousHandler) previousHandler();
    std::abort();
}

} // namespace vela
