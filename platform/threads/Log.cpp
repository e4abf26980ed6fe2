#include "platform/threads/Log.h"

#include "platform/threads/Realtime.h"

#include <QDateTime>
#include <QFileInfo>
#include <cerrno>
#include <mutex>
#include <poll.h>
#include <unistd.h>

int64_t sDomainLevel[128];

namespace vela {

namespace {

const QString& processName() {
    static const QString& name = *new QString(QFileInfo(QFile::symLinkTarget("/proc/self/exe")).fileName());
    return name;
}

void writeAll(int file, const char* bytes, size_t length) {
    while (length > 0) {
        const ssize_t written = write(file, bytes, length);
        if (written >= 0) {
            bytes += written;
            length -= size_t(written);
        } else if (errno == EAGAIN) {
            pollfd writable{file, POLLOUT, 0};
            poll(&writable, 1, -1);
        } else if (errno != EINTR) {
            return;
        }
    }
}

} // namespace

void logMessage(const QString& text) {
    noteLogMessage();
    const QByteArray line = QStringLiteral("%1 %2[%3:%4] %5\n")
                                .arg(QDateTime::currentDateTime().toString(u"yyyy-MM-dd HH:mm:ss.zzz"), processName())
                                .arg(getpid())
                                .arg(gettid())
                                .arg(text)
                                .toUtf8();
    static std::mutex& mutex = *new std::mutex; // a pipe keeps only short lines whole
    std::lock_guard lock(mutex);
    writeAll(STDERR_FILENO, line.constData(), size_t(line.size()));
}

} // namespace vela
