#include "app/core/document/OpenPackage.h"

#include <QFile>
#include <climits>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

OpenPackage::OpenPackage(const ShowPackage& package)
    : folder_(::open(QFile::encodeName(package.path()).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      givenPath_(package.path()),
      lastPath_(path()) {}

QString OpenPackage::path() const {
    char path[PATH_MAX];
    const QByteArray link = "/proc/self/fd/" + QByteArray::number(int(folder_));
    const ssize_t length = folder_ < 0 ? -1 : ::readlink(link.constData(), path, sizeof path);
    const QString answer = length > 0 ? QFile::decodeName(QByteArray(path, length)) : QString();
    return answer.endsWith(QStringLiteral(" (deleted)")) ? QString() : answer;
}

bool OpenPackage::isAt(const QString& place) const {
    return place == givenPath_ && !lastPath_.isEmpty() && path() == lastPath_;
}

QString OpenPackage::movedTo() {
    const QString now = path();
    if (now.isEmpty() || now == lastPath_) return {};
    return givenPath_ = lastPath_ = now;
}

} // namespace vela
