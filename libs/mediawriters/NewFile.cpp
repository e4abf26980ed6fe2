#include "mediawriters/NewFile.h"

#include "mediawriters/NMMOWriter.h"

#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

Result<void> createNewFile(const QString& path) {
    const int file = open(QFile::encodeName(path).constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file >= 0) {
        ::close(file);
        return {};
    }
    const int reason = errno;
    const QString folder = QFileInfo(path).absolutePath();
    switch (reason) {
    case EEXIST:
        return writerError(QStringLiteral("There is already a file \"%1\". It was left as it is.").arg(path));
    case ENOENT:
    case ENOTDIR:
        return writerError(QStringLiteral("The folder \"%1\" is not there. Is its disk connected?").arg(folder));
    case EACCES:
    case EPERM:
        return writerError(QStringLiteral("You have no permission to write in the folder \"%1\".").arg(folder));
    case EROFS:
        return writerError(QStringLiteral("The disk of the folder \"%1\" can only be read.").arg(folder));
    case ENOSPC:
    case EDQUOT:
        return writerError(QStringLiteral("The disk of the folder \"%1\" is full.").arg(folder));
    default:
        return posixError(reason, path);
    }
}

} // namespace vela
