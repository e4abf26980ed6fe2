#include "platform/testing/SilentVolume.h"

#include "platform/testing/Testing.h"

#include <QDir>
#include <QFileInfo>
#include <csignal>

namespace vela::testing {

SilentVolume::SilentVolume(const QStringList& options) {
    const QDir folder(folder_.path());
    folder.mkdir("content");
    folder.mkdir("mounted");
    QFile(nearPath("here")).open(QIODevice::WriteOnly);
    // Without caches, so that each look reaches the server.
    server_.start("bindfs",
                  QStringList{"-f", "--no-allow-other", "-o", "attr_timeout=0,entry_timeout=0,negative_timeout=0"} +
                      options + QStringList{folder.filePath("content"), folder.filePath("mounted")});
    isMounted_ =
        server_.waitForStarted() &&
        spinUntil([this] { return QFileInfo::exists(path("here")) || server_.state() == QProcess::NotRunning; }) &&
        server_.state() == QProcess::Running;
}

SilentVolume::~SilentVolume() {
    goOn();
    if (isMounted_) QProcess::execute("umount", {"-l", folder_.filePath("mounted")});
    server_.terminate();
    server_.waitForFinished();
}

void SilentVolume::stop() const {
    ::kill(pid_t(server_.processId()), SIGSTOP);
}

void SilentVolume::goOn() const {
    if (server_.state() == QProcess::Running) ::kill(pid_t(server_.processId()), SIGCONT);
}

} // namespace vela::testing
