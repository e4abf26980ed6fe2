#include "platform/media/DiskError.h"

#include <QFileInfo>
#include <cerrno>

namespace vela {

namespace {

QString textFor(int reason) {
    switch (reason) {
    case EEXIST:
        return QStringLiteral("There is already a file \"%1\". It was left as it is.");
    case ENOENT:
    case ENOTDIR:
        return QStringLiteral("The folder \"%1\" is not there. Is its disk connected?");
    case EACCES:
    case EPERM:
        return QStringLiteral("You have no permission to write in the folder \"%1\".");
    case EROFS:
        return QStringLiteral("The disk of the folder \"%1\" can only be read.");
    case ENOSPC:
    case EDQUOT:
        return QStringLiteral("The disk of the folder \"%1\" is full.");
    case EFBIG:
        return QStringLiteral("The disk of the folder \"%1\" takes no file larger than this recording.");
    case EIO:
    case ENXIO:
    case ENODEV:
    case ENOTCONN:
    case ECONNABORTED:
    case ESTALE:
    case ETIMEDOUT:
    case EHOSTDOWN:
        return QStringLiteral("The disk of the folder \"%1\" does not answer any more. Is it still connected?");
    default:
        return {};
    }
}

} // namespace

Error diskError(int reason, const QString& path) {
    const QString text = textFor(reason);
    if (text.isEmpty()) return posixError(reason, path);
    return Error::describing(PosixErrorDomain, reason,
                             text.arg(reason == EEXIST ? path : QFileInfo(path).absolutePath()));
}

} // namespace vela
