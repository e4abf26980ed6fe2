#include "app/core/document/OpenPackage.h"

#include "platform/data/OpenFilePath.h"

#include <QFile>
#include <fcntl.h>

namespace vela {

OpenPackage::OpenPackage(const ShowPackage& package)
    : folder_(::open(QFile::encodeName(package.path()).constData(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      givenPath_(package.path()),
      lastPath_(openFilePath(folder_)) {}

bool OpenPackage::isAt(const QString& place) const {
    return place == givenPath_ && !lastPath_.isEmpty() && openFilePath(folder_) == lastPath_;
}

QString OpenPackage::movedTo() {
    const QString now = openFilePath(folder_);
    if (now.isEmpty() || now == lastPath_) return {};
    return givenPath_ = lastPath_ = now;
}

bool OpenPackage::hasItsDisk() const {
    return folder_ >= 0 && isDiskOfOpenFileThere(folder_);
}

} // namespace vela
