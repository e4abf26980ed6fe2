#include "libs/foundation/NMFileLock.h"

#include "platform/threads/Log.h"

#include <QFile>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace vela {

namespace {

bool applyLock(int fd, int operation) {
    int result;
    do result = flock(fd, operation);
    while (result != 0 && errno == EINTR);
    return result == 0;
}

} // namespace

NMFileLock::NMFileLock(const QString& path)
    : fd_(open(QFile::encodeName(path).constData(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)), path_(path) {
    lock();
}

NMFileLock::~NMFileLock() {
    if (locked_) unlock();
    if (fd_ >= 0) close(fd_);
}

void NMFileLock::lock() {
    if (fd_ < 0) return;
    if (applyLock(fd_, LOCK_EX))
        locked_ = true;
    else
        logMessage(QStringLiteral("-[NMFileLock lock] ERROR failed to lock file (%1) at path %2").arg(fd_).arg(path_));
}

bool NMFileLock::tryLock() {
    if (fd_ >= 0 && applyLock(fd_, LOCK_EX | LOCK_NB)) locked_ = true;
    return locked_;
}

void NMFileLock::unlock() {
    if (fd_ < 0) return;
    if (!applyLock(fd_, LOCK_UN))
        logMessage(
            QStringLiteral("-[NMFileLock unlock] ERROR failed to unlock file (%1) at path %2").arg(fd_).arg(path_));
    locked_ = false;
}

} // namespace vela
