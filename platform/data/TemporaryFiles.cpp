#include "platform/data/TemporaryFiles.h"

#include <QDir>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <unistd.h>

namespace vela {

QString nextTemporaryPath(const QString& folder) {
    static std::atomic<unsigned> counter;
    return folder + QStringLiteral("/.velaCast-%1-%2.tmp").arg(::getpid()).arg(++counter);
}

void removeAbandonedTemporaryFiles(const QString& folder) {
    QDir files(folder);
    for (const QString& name : files.entryList({QStringLiteral(".velaCast-*-*.tmp")}, QDir::Files | QDir::Hidden)) {
        const pid_t writer = name.section(u'-', 1, 1).toInt();
        if (writer > 0 && ::kill(writer, 0) != 0 && errno == ESRCH) files.remove(name);
    }
}

} // namespace vela
