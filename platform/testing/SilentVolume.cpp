#include "platform/testing/SilentVolume.h"

#include "platform/testing/Testing.h"

#include <QFileInfo>
#include <csignal>

namespace vela::testing {

SilentVolume::SilentVolume(const QStringList& options, const QString& place)
    : options_(options), folder_(place + "/volume-XXXXXX") {
    const QDir folder(folder_.path());
    folder.mkdir("content");
    folder.mkdir("mounted");
    QFile(nearPath("here")).open(QIODevice::WriteOnly);
    plugIn();
}

void SilentVolume::plugIn() {
    const QDir folder(folder_.path());
    // Without caches, so that each look reaches the server.
    server_.start("bindfs",
                  QStringList{"-f", "--no-allow-other", "-o", "attr_timeout=0,entry_timeout=0,negative_timeout=0"} +
                      options_ + QStringList{folder.filePath("content"), folder.filePath("mounted")});
    isMounted_ =
        server_.waitForStarted() &&
        spinUntil([this] { return QFileInfo::exists(path("here")) || server_.state() == QProcess::NotRunning; }) &&
        server_.state() == QProcess::Running;
}

SilentVolume::~SilentVolume() {
    goOn();
    pullOut();
}

void SilentVolume::breakDown() {
    server_.kill();
    server_.waitForFinished();
}

void SilentVolume::pullOut() {
    breakDown();
    if (std::exchange(isMounted_, false)) QProcess::execute("umount", {"-l", folder_.filePath("mounted")});
}

void SilentVolume::stop() const {
    if (server_.state() == QProcess::Running)
        ::kill(pid_t(server_.processId()), SIGSTOP); // else it would stop the test
}

void SilentVolume::goOn() const {
    if (server_.state() == QProcess::Running) ::kill(pid_t(server_.processId()), SIGCONT);
}

} // namespace vela::testing
