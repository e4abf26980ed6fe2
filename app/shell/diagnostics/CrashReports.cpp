#include "shell/diagnostics/CrashReports.h"

#include <QFile>
#include <climits>
#include <csignal>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

namespace {

char reportPath[PATH_MAX];

// May only call what is safe inside a signal handler.
void report(int signal) {
    const int file = open(reportPath, O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600);
    if (file >= 0) {
        const char* name = sigdescr_np(signal);
        void* calls[64];
        if (name && write(file, name, strlen(name)) > 0 && write(file, "\n", 1) > 0)
            backtrace_symbols_fd(calls, backtrace(calls, 64), file);
        close(file);
    }
    raise(signal); // now with its usual effect
}

} // namespace

void writeCrashReportsTo(const QString& path) {
    const QByteArray bytes = QFile::encodeName(path);
    if (size_t(bytes.size()) >= sizeof reportPath) return;
    memcpy(reportPath, bytes.constData(), size_t(bytes.size()) + 1);
    void* call;
    backtrace(&call, 1); // loads what it needs, which a handler must not do
    struct sigaction action {};
    action.sa_handler = report;
    action.sa_flags = int(SA_RESETHAND) | SA_NODEFER;
    for (int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT}) sigaction(signal, &action, nullptr);
}

} // namespace vela
