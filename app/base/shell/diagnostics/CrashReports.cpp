#include "app/base/shell/diagnostics/CrashReports.h"

#include "libs/foundation/FatalSignals.h"

#include <QFile>
#include <climits>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>

namespace vela {

namespace {

char reportPath[PATH_MAX];

// May only call what is safe inside a signal handler.
void report(int signal) {
    const int file = open(reportPath, O_CREAT | O_WRONLY | O_APPEND | O_CLOEXEC, 0600);
    if (file < 0) return;
    const char* name = sigdescr_np(signal);
    void* calls[64];
    if (name && write(file, name, strlen(name)) > 0 && write(file, "\n", 1) > 0)
        backtrace_symbols_fd(calls, backtrace(calls, 64), file);
    close(file);
}

} // namespace

void writeCrashReportsTo(const QString& path) {
    const QByteArray bytes = QFile::encodeName(path);
    if (size_t(bytes.size()) >= sizeof reportPath) return;
    memcpy(reportPath, bytes.constData(), size_t(bytes.size()) + 1);
    void* call;
    backtrace(&call, 1); // loads what it needs, which a handler must not do
    static std::once_flag once;
    std::call_once(once, callAtFatalSignal, report);
}

} // namespace vela
