#include "platform/testing/UnpackedServers.h"

#include <QStringList>
#include <glob.h>
#include <gtest/gtest.h>

namespace vela::testing {

namespace {

QStringList matches(const QString& pattern) {
    glob_t found{};
    glob(qPrintable(VELA_SERVERS "/" + pattern), 0, nullptr, &found);
    QStringList paths;
    for (size_t i = 0; i < found.gl_pathc; ++i) paths += QString::fromLocal8Bit(found.gl_pathv[i]);
    globfree(&found);
    return paths;
}

} // namespace

QString unpackedFile(const QString& path) {
    const QStringList found = matches(path);
    if (found.isEmpty()) ADD_FAILURE() << qPrintable(path) << " is not in " VELA_SERVERS ": run scripts/setup tests";
    return found.value(0);
}

QString unpackedLibraryPath() {
    QStringList folders;
    for (const char* pattern : {"usr/lib/*-linux-*", "usr/lib/*-linux-*/pulseaudio", "usr/lib/pulse-*/modules"})
        folders += matches(pattern);
    return folders.join(':');
}

} // namespace vela::testing
